// Cloud sign-in: the bearer token is an ID token of an OpenID Connect provider.
import { createRemoteJWKSet, errors, type JWTPayload, jwtVerify } from "jose";
import type { Config } from "../config.ts";
import { type Database, sql } from "../database.ts";
import { type Account, type Authenticator, bearerToken } from "./authenticator.ts";

/** A 401 ends the client's session, so an unreachable key set must not count as an invalid token. */
const isInvalidToken = (error: unknown) =>
  error instanceof errors.JOSEError &&
  ![errors.JOSEError.code, errors.JWKSTimeout.code, errors.JWKSInvalid.code].includes(error.code);

const text = (claim: unknown) => (typeof claim === "string" ? claim : "");

export function identityProviderAuthenticator(
  db: Database,
  { issuer, audience, jwksUri }: NonNullable<Config["identityProvider"]>,
): Authenticator {
  const keys = createRemoteJWKSet(new URL(jwksUri));

  /** Creates the account at the first sign-in, and follows changes of name and e-mail address. */
  async function accountOf(claims: JWTPayload): Promise<Account | undefined> {
    const email = text(claims.email);
    const name = text(claims.name) || email;
    const known = await db.first<Account>(sql`
      SELECT id, email, name, disabled FROM users
      WHERE subject = ${claims.sub} AND email = ${email} AND name = ${name}`);
    return (
      known ??
      db.first<Account>(sql`
        INSERT INTO users (subject, email, name) VALUES (${claims.sub}, ${email}, ${name})
        ON CONFLICT (subject) DO UPDATE SET email = excluded.email, name = excluded.name
        RETURNING id, email, name, disabled`)
    );
  }

  return {
    async identify(request) {
      const token = bearerToken(request);
      if (!token) return undefined;
      try {
        const { payload } = await jwtVerify(token, keys, {
          issuer,
          audience,
          requiredClaims: ["sub", "exp"],
        });
        return await accountOf(payload);
      } catch (error) {
        if (isInvalidToken(error)) return undefined;
        throw error;
      }
    },
  };
}
