/** The child process's side of the IPC channel to the main process. */
export interface ServiceConnection {
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
}

export function connectToMain(): ServiceConnection {
  // Exit with the main process, since no one is left to receive the results.
  process.once("disconnect", () => process.exit(0));
  return {
    post: (message) => process.send?.(message),
    onMessage: (listener) => process.on("message", listener),
  };
}
