import type { FastifyError, FastifyReply, FastifyRequest } from "fastify";

/**
 * An expected failure. Clients show the text of a known `errorCode`, else the text of the HTTP status, so an
 * error has a code only where the code says more than the status.
 */
export class ApiError extends Error {
  readonly status: number;
  readonly errorCode: string | undefined;

  constructor(status: number, message: string, errorCode?: string) {
    super(message);
    this.status = status;
    this.errorCode = errorCode;
  }
}

export const invalidInput = (message: string) => new ApiError(400, message, "INVALID_INPUT_DATA");
export const unauthenticated = () => new ApiError(401, "Authentication required");
export const forbidden = (message: string, errorCode?: string) => new ApiError(403, message, errorCode);
/** Also the response for a record that the user may not see, so that ids cannot be probed. */
export const notFound = (what: string) => new ApiError(404, `${what} not found`);

function classify(error: FastifyError): ApiError {
  if (error instanceof ApiError) return error;
  switch (error.code) {
    case "23503": // foreign_key_violation
      return invalidInput("The request names a record that does not exist here");
    case "22021": // character_not_in_repertoire
      return invalidInput("The request contains a character that cannot be stored");
    case "53100": // disk_full
    case "ENOSPC":
    case "EDQUOT":
      return new ApiError(507, "The server's disk is full", "STORAGE_FULL");
  }
  if (error.statusCode === 400) return invalidInput(error.message);
  if (error.statusCode && error.statusCode < 500) return new ApiError(error.statusCode, error.message);
  return new ApiError(500, "Internal server error");
}

export function sendError(error: FastifyError, request: FastifyRequest, reply: FastifyReply): void {
  const { status, errorCode, message } = classify(error);
  // Only the route pattern and the stack: URLs and a database error's details can name patients.
  if (status >= 500)
    request.log.error({ route: request.routeOptions.url, code: error.code, stack: error.stack }, message);
  void reply.code(status).type("application/json").send({ errorCode, message });
}
