// The page's end of the line to the main process. The bridge script is built on it.

export interface MainConnection {
  /** Resolves with the handler's answer and rejects with what it threw. */
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  /** One way; nobody answers. */
  send(channel: string, payload?: unknown): void;
  /** Hears one event channel. `ports` holds the message port when the main process opened one on it. */
  on(channel: string, listener: (payload: unknown, ports: readonly MessagePort[]) => void): () => void;
}

/** Call it once, before the page's own scripts run. */
export function connectToMain(): MainConnection {
  throw new Error("The desktop shell is not built yet");
}
