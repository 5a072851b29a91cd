/** No browser that can show the program's windows is installed. The message says what to install. */
export class MissingBrowserError extends Error {
  override readonly name = "MissingBrowserError";
}
