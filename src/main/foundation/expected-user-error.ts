/** A condition of the user's state of work, such as a missing camera: answered to the page, never reported. */
export class ExpectedUserError extends Error {
  override readonly name = "ExpectedUserError";
  /** Begins with "APP_ERROR_"; the page has a translated text for it. */
  readonly code: string | null;

  constructor(message: string, code: string | null = null, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
