import type { RequestHandler, Sender } from "./api.ts";
import type { FromPage, ToPage } from "./page/wire.ts";

type Listener = (sender: Sender, payload: unknown) => void;

/** Dispatches the pages' requests and one-way messages to their handlers, by channel. */
export class Requests {
  readonly #handlers = new Map<string, RequestHandler>();
  readonly #listeners = new Map<string, Listener>();

  handle(channel: string, handler: RequestHandler): void {
    this.#handlers.set(channel, handler);
  }

  listen(channel: string, listener: Listener): void {
    this.#listeners.set(channel, listener);
  }

  readonly receive = (sender: Sender, message: FromPage, answer: (message: ToPage) => void): void => {
    if (message.kind === "send") this.#listeners.get(message.channel)?.(sender, message.payload);
    if (message.kind === "invoke") void this.#answer(sender, message, answer);
  };

  async #answer(
    sender: Sender,
    { id, channel, payload }: Extract<FromPage, { kind: "invoke" }>,
    answer: (message: ToPage) => void,
  ): Promise<void> {
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler is registered for "${channel}"`);
      answer({ kind: "answer", id, value: await handler(sender, payload) });
    } catch (error) {
      const { name, message } = error instanceof Error ? error : new Error(String(error));
      answer({ kind: "failure", id, name, message });
    }
  }
}
