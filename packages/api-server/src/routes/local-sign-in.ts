/*
 * Creates the first user and signs users in and out with a password. A successful setup or login
 * ends in sessions.begin, which gets the reply so that the session can be attached to it. Setup is
 * open only while the users table is empty and only to a caller that sends the setup secret.
 */
import { createHash, timingSafeEqual } from "node:crypto";
import { Type } from "typebox";
import { type Account, requireEnabledUser } from "../auth/authenticator.ts";
import type { LocalSessions } from "../auth/local-sessions.ts";
import { hashPassword, verifyPassword } from "../auth/passwords.ts";
import type { User } from "../contract.ts";
import { type Database, sql } from "../database.ts";
import { ApiError, forbidden } from "../errors.ts";
import { Name, type Routes } from "./common.ts";

const credentials = { email: Name, password: Type.String({ minLength: 1, maxLength: 1000 }) };

/**
 * timingSafeEqual throws on buffers of different lengths. Hashing both sides first gives 32 bytes
 * each, whatever the length of the header.
 */
const digest = (text: string) => createHash("sha256").update(text).digest();

export const localSignInRoutes: Routes<{
  db: Database;
  sessions: LocalSessions;
  setupSecret: string;
}> = async (app, { db, sessions, setupSecret }) => {
  app.get("/auth/local/setup", () => db.first(sql`SELECT NOT EXISTS (SELECT FROM users) AS "setupRequired"`));

  app.post(
    "/auth/local/setup/first-user",
    {
      // Any program of any user of the computer can reach the server.
      onRequest: async ({ headers }) => {
        const secret = headers["x-vistrel-setup-secret"]?.toString() ?? "";
        if (!timingSafeEqual(digest(secret), digest(setupSecret)))
          throw forbidden("Only the program that started the server may create the first user");
      },
      schema: { body: Type.Object({ name: Name, ...credentials }) },
    },
    async ({ body }, reply) => {
      // Hashed before the transaction, so that the table lock is not held during this work.
      const hash = await hashPassword(body.password);
      // The lock mode conflicts with itself, so two simultaneous setups run one after the other.
      // The second then finds a user, inserts no row and gets the 409 below.
      const [user] = await db.atomically<User>(
        sql`LOCK TABLE users IN SHARE ROW EXCLUSIVE MODE`,
        sql`INSERT INTO users (email, name, password_hash)
            SELECT ${body.email.trim()}, ${body.name.trim()}, ${hash} WHERE NOT EXISTS (SELECT FROM users)
            RETURNING id, email, name`,
      );
      if (!user) throw new ApiError(409, "The first user already exists", "LOCAL_SETUP_ALREADY_COMPLETE");
      await sessions.begin(user, reply);
      return user;
    },
  );

  app.post("/auth/login", { schema: { body: Type.Object(credentials) } }, async ({ body }, reply) => {
    const account = await db.first<Account & { hash: string }>(sql`
      SELECT id, email, name, disabled, password_hash AS hash FROM users
      WHERE lower(email) = lower(${body.email.trim()}) AND password_hash IS NOT NULL`);
    // Runs even when no account was found, so an unknown address and a wrong password give the
    // same answer.
    if (!(await verifyPassword(body.password, account?.hash)))
      throw new ApiError(401, "Wrong e-mail address or password", "LOCAL_LOGIN_INVALID_CREDENTIALS");
    // Comes after the password check, so the state of an account is not revealed to someone who
    // doesn't know its password.
    const user = requireEnabledUser(account);
    await sessions.begin(user, reply);
    return user;
  });

  app.post("/auth/logout", async (request, reply) => {
    await sessions.end(request, reply);
    return reply.code(204).send();
  });
};
