// Local sign-in: a session is a JWT signed with the database's own key, sent as cookie or bearer token.
import { randomBytes, randomUUID } from "node:crypto";
import type { FastifyReply, FastifyRequest } from "fastify";
import { jwtVerify, SignJWT } from "jose";
import type { User } from "../contract.ts";
import { type Database, sql } from "../database.ts";
import { type Account, type Authenticator, bearerToken } from "./authenticator.ts";

const COOKIE_NAME = "_orbelle_session";
/**
 * The name must follow the start of the header or a semicolon, so a cookie whose name merely ends
 * in this one does not match.
 */
const COOKIE_PATTERN = new RegExp(`(?:^|;)\\s*${COOKIE_NAME}=([^;\\s]+)`);
const LIFETIME_SECONDS = 30 * 24 * 60 * 60;

function setCookie(reply: FastifyReply, value: string, maxAge: number): void {
  void reply.header(
    "set-cookie",
    `${COOKIE_NAME}=${value}; Path=/; Max-Age=${maxAge}; HttpOnly; SameSite=Lax`,
  );
}

export class LocalSessions implements Authenticator {
  readonly #db: Database;
  readonly #key: Uint8Array;

  private constructor(db: Database, key: Uint8Array) {
    this.#db = db;
    this.#key = key;
  }

  static async open(db: Database): Promise<LocalSessions> {
    // A revocation can go once its token has expired, since verification then rejects the token
    // anyway. A new key that conflicts with a stored one is dropped, and the select returns the
    // stored key, so sessions outlive a restart.
    const [row] = await db.atomically<{ key: Buffer }>(
      sql`DELETE FROM revoked_sessions WHERE expires_at < now()`,
      sql`INSERT INTO session_key (key) VALUES (${randomBytes(32)}) ON CONFLICT DO NOTHING`,
      sql`SELECT key FROM session_key`,
    );
    return new LocalSessions(db, row!.key);
  }

  async begin(user: User, reply: FastifyReply): Promise<void> {
    // The random token id lets `end` revoke this session and leave the user's others valid.
    const token = await new SignJWT({ email: user.email, name: user.name })
      .setProtectedHeader({ alg: "HS256" })
      .setSubject(user.id)
      .setJti(randomUUID())
      .setExpirationTime(`${LIFETIME_SECONDS}s`)
      .sign(this.#key);
    setCookie(reply, token, LIFETIME_SECONDS);
  }

  async end(request: FastifyRequest, reply: FastifyReply): Promise<void> {
    const claims = await this.#claims(request);
    // Without a valid token there is nothing to revoke, but the cookie is cleared all the same.
    if (claims)
      await this.#db.all(sql`
        INSERT INTO revoked_sessions VALUES (${claims.jti}, to_timestamp(${claims.exp})) ON CONFLICT DO NOTHING`);
    setCookie(reply, "", 0);
  }

  async identify(request: FastifyRequest): Promise<Account | undefined> {
    const claims = await this.#claims(request);
    if (!claims) return undefined;
    // Reads the account afresh, so a change to it takes effect at the next request, whatever the
    // token says.
    return this.#db.first<Account>(sql`
      SELECT id, email, name, disabled FROM users
      WHERE id = ${claims.sub} AND NOT EXISTS (SELECT FROM revoked_sessions WHERE id = ${claims.jti})`);
  }

  async #claims(request: FastifyRequest) {
    // A bearer token wins over the cookie, which is not tried even when that token proves invalid.
    const token = bearerToken(request) ?? COOKIE_PATTERN.exec(request.headers.cookie ?? "")?.[1];
    if (!token) return undefined;
    // An expired, forged or malformed token counts as no session instead of failing the request.
    const verified = await jwtVerify(token, this.#key, { algorithms: ["HS256"] }).catch(() => undefined);
    return verified?.payload;
  }
}
