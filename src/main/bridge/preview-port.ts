import type { Shell } from "@vistrel/shell";
import { PREVIEW_PORT_CHANNEL, PREVIEW_PORT_REQUEST_CHANNEL } from "../../shared/contract/index.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { sharedState } from "../runtime/state.ts";
import { assertTrustedIpcSender } from "./sender.ts";

const log = createLogger("main:ipc");

/** Connects the page to the live preview; a second request replaces the first one's port. */
export function answerPreviewPortRequests(shell: Shell): void {
  shell.listen(PREVIEW_PORT_REQUEST_CHANNEL, (sender) => {
    try {
      assertTrustedIpcSender(sender, PREVIEW_PORT_REQUEST_CHANNEL);
    } catch (error) {
      log.warn(`IPC ${PREVIEW_PORT_REQUEST_CHANNEL}: rejected sender`, describeError(error));
      return;
    }
    const { cameraService } = sharedState;
    // The camera service is null during shutdown.
    if (cameraService) cameraService.attachIpcPreviewPort(sender.contents.openPort(PREVIEW_PORT_CHANNEL));
  });
}
