/** The service's end of the line to the main process. */
export interface ServiceConnection {
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
}

export function connectToMain(): ServiceConnection {
  // The main process has gone: nobody waits for what is still being worked on.
  process.once("disconnect", () => process.exit(0));
  return {
    post: (message) => process.send?.(message),
    onMessage: (listener) => process.on("message", listener),
  };
}
