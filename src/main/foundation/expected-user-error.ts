/**
 * An error caused by the user's situation, such as a missing camera. Returned to the page, never reported as a crash.
 */
export class ExpectedUserError extends Error {
  override readonly name = "ExpectedUserError";
  /** Begins with "APP_ERROR_"; the page has a translated text for it. */
  readonly code: string | null;

  constructor(message: string, code: string | null = null, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
