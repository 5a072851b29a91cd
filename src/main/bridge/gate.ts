/*
 * Connects request channels to the shell and turns each handler's outcome into an envelope.
 * registerHandlers walks the handler table and gives the shell a wrapped function for each channel
 * in it. On a request, the wrapped function checks the sender, runs the handler and awaits its
 * answer. A throw from either step is logged, and reported to Sentry when it is neither a
 * superseded camera operation nor an expected user error, before the error envelope is returned.
 */
import type { Sender, Shell } from "@vistrel/shell";
import type { Answer, IpcResult, Payload, RequestChannel } from "../../shared/contract/index.ts";
import { isCameraOperationSupersededError } from "../camera/camera-operation-error.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";
import { captureSentryException } from "../foundation/sentry-service.ts";
import { errorMessage, ipcErrorDetails } from "./error-details.ts";
import { redactIpcPayload } from "./redaction.ts";
import { assertTrustedIpcSender } from "./sender.ts";

const log = createLogger("main:ipc");

/** Typed from the contract. A payload is not validated and can lack any field, hence the `?.` in handlers. */
export type Handlers = {
  [C in RequestChannel]: (payload: Payload<C>, sender: Sender) => Answer<C> | Promise<Answer<C>>;
};

/** Wraps a handler with the sender check and error reporting. The result is always an envelope, never a throw. */
export function wrap<C extends RequestChannel>(channel: C, handler: Handlers[C]) {
  return async (sender: Sender, payload: unknown): Promise<IpcResult<Answer<C>>> => {
    try {
      // Stays inside the try, so a refused sender gets an error envelope like other failures and
      // the handler does not run.
      assertTrustedIpcSender(sender, channel);
      // Default parameters apply to undefined only.
      return { ok: true, data: await handler((payload ?? undefined) as Payload<C>, sender) };
    } catch (error) {
      reportFailure(channel, payload, error);
      // The details key is spread in only when there are details, so it is otherwise absent from
      // the envelope.
      const details = ipcErrorDetails(error);
      return { ok: false, error: errorMessage(error), ...(details && { details }) };
    }
  };
}

function reportFailure(channel: RequestChannel, payload: unknown, error: unknown): void {
  if (isCameraOperationSupersededError(error)) {
    log.debug(`IPC ${channel}: superseded`, describeError(error));
  } else if (error instanceof ExpectedUserError) {
    log.info(`IPC ${channel}: expected user error`, describeError(error));
  } else {
    log.warn(`IPC ${channel}: error`, describeError(error));
    // The payload goes through redactIpcPayload before it is attached to the Sentry event.
    const extra = { channel, payload: redactIpcPayload(channel, payload) };
    captureSentryException(error, { scope: `ipc:${channel}`, extra });
  }
}

export function registerHandlers(shell: Shell, handlers: Handlers): void {
  for (const channel of Object.keys(handlers) as RequestChannel[]) {
    shell.handle(channel, wrap(channel, handlers[channel] as Handlers[typeof channel]));
  }
}
