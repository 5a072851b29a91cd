/** No supported browser is installed. The message says what to install. */
export class MissingBrowserError extends Error {
  override readonly name = "MissingBrowserError";
}
