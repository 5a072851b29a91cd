/*
 * Turns a request into a user in two steps: an Authenticator finds the account behind the token,
 * then requireEnabledUser rejects a missing or disabled one.
 */
import type { FastifyRequest } from "fastify";
import type { User } from "../contract.ts";
import { forbidden, unauthenticated } from "../errors.ts";

export interface Account extends User {
  disabled: boolean;
}

export interface Authenticator {
  /** The account of the request's token, or undefined when the token is missing or invalid. */
  identify(request: FastifyRequest): Promise<Account | undefined>;
}

export function bearerToken(request: FastifyRequest): string | undefined {
  return /^Bearer +(\S+)$/i.exec(request.headers.authorization ?? "")?.[1];
}

export function requireEnabledUser(account: Account | undefined): User {
  if (!account) throw unauthenticated();
  if (account.disabled) throw forbidden("The user is disabled", "USER_DISABLED");
  // Copies the fields one by one so that `disabled` does not travel on with the user.
  return { id: account.id, email: account.email, name: account.name };
}
