/**
 * Marks errors caused by the request itself, such as an image URL that is not allowed.
 */
export class BadRequestError extends Error {}
