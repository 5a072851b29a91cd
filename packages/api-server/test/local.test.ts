/*
 * Tests the server in local mode, where users sign in with a password and the first user is
 * created with a setup secret. That setup can happen only once per database, so beforeAll runs it
 * and records the answers, and the first tests only check them. Later tests sign in as the user
 * who won the setup. They restart the shared server, move its files folder or stop it, so each has
 * to leave it in a state that the next one can use.
 */
import { existsSync, renameSync } from "node:fs";
import { afterAll, beforeAll, expect, test } from "vitest";
import { SETUP_HEADERS, startLocalApi, type TestApi } from "../../../test/cloud/api.ts";
import { type Client, client, imageForm, photo } from "./client.ts";

/**
 * The outer spaces and the non-ASCII letter count: sign-in with the trimmed password must fail.
 */
const password = " Kapillare ü ";
let api: TestApi;
let anonymous: Client;
let setupBefore: unknown;
let strangerStatuses: number[];
let setupResponses: Awaited<ReturnType<Client["send"]>>[];
let email: string;

beforeAll(async () => {
  api = await startLocalApi();
  anonymous = client(api.url);
  // Read before any user exists, as the state cannot be brought back later.
  setupBefore = await anonymous.get("auth/local/setup");
  const createUser = (number: number, headers = {}) => {
    const user = { name: "Eva", email: `eva${number}@example.test`, password };
    return anonymous.send("POST", "auth/local/setup/first-user", user, headers);
  };
  // The strangers try while setup is still open, one without the secret and one with a wrong one.
  // Their 403 can therefore only come from the secret, not from an existing user.
  const strangers = [await createUser(0), await createUser(0, { "x-vistrel-setup-secret": "guess" })];
  strangerStatuses = strangers.map(({ status }) => status);
  // Four different addresses at once, so a unique e-mail address alone would not stop a second
  // user.
  setupResponses = await Promise.all([1, 2, 3, 4].map((number) => createUser(number, SETUP_HEADERS)));
  // Any of the four may win, so the address for later sign-ins is taken from the successful
  // answer.
  email = setupResponses.find(({ status }) => status === 200)?.body.email;
});
afterAll(() => api?.stop());

/**
 * Gives undefined when no session cookie is set or it lacks HttpOnly, and an empty text when the
 * cookie is cleared, as on sign-out.
 */
const tokenOf = (headers: Headers) =>
  /^_orbelle_session=([^;]*);.*HttpOnly/.exec(headers.get("set-cookie") ?? "")?.[1];
const signIn = async () => tokenOf((await anonymous.send("POST", "auth/login", { email, password })).headers);
const sessionStatus = async (headers: Record<string, string>) =>
  (await client(api.url, headers).send("GET", "auth/session")).status;

test("only a request with the setup secret creates the first user", () => {
  expect(strangerStatuses).toEqual([403, 403]);
});

test("concurrent setups create exactly one user, who is signed in", async () => {
  expect([setupBefore, await anonymous.get("auth/local/setup")]).toEqual([
    { setupRequired: true },
    { setupRequired: false },
  ]);
  expect(setupResponses.map(({ status }) => status).sort()).toEqual([200, 409, 409, 409]);
  // The three refused setups set no cookie and are dropped by flatMap, so the token left is the
  // winner's.
  const [token] = setupResponses.flatMap(({ headers }) => tokenOf(headers) ?? []);
  expect(await client(api.url, { authorization: `Bearer ${token}` }).get("auth/session")).toMatchObject({
    status: "OK",
    user: { email, name: "Eva" },
  });
  expect(await api.sql("SELECT password_hash FROM users")).toEqual([
    { password_hash: expect.stringMatching(/^scrypt\$/) },
  ]);
});

test("sign-in needs the exact password, and ignores the case of the e-mail address", async () => {
  // A wrong password and an unknown address both give 401, so the answer does not tell which
  // addresses exist. A missing password is a malformed request, hence 400.
  for (const [credentials, status] of [
    [{ email: email.toUpperCase(), password }, 200],
    [{ email, password: password.trim() }, 401],
    [{ email: "nobody@example.test", password }, 401],
    [{ email }, 400],
  ] as const) {
    const response = await anonymous.send("POST", "auth/login", credentials);
    expect([response.status, !!tokenOf(response.headers)]).toEqual([status, status === 200]);
  }
});

test("a session works as cookie and as bearer token, across restarts, until it is signed out", async () => {
  // Two sessions of one user, to show that signing out of one leaves the other alone.
  const [token, otherToken] = [await signIn(), await signIn()];
  // Another cookie comes first, so the server has to find its own among several.
  const cookie = { cookie: `theme=dark; _orbelle_session=${token}` };
  const bearer = { authorization: `Bearer ${token}` };
  await api.restart();
  expect([await sessionStatus(cookie), await sessionStatus(bearer), await sessionStatus({})]).toEqual([
    200, 200, 401,
  ]);

  expect(tokenOf((await client(api.url, cookie).send("POST", "auth/logout")).headers)).toBe("");
  // Restarting again shows that the sign-out was stored and not just kept in memory.
  await api.restart();
  expect([await sessionStatus(cookie), await sessionStatus(bearer)]).toEqual([401, 401]);
  expect(await sessionStatus({ authorization: `Bearer ${otherToken}` })).toBe(200);
});

test("an upload fails while the files folder is gone, and succeeds once it is back", async () => {
  const user = client(api.url, { authorization: `Bearer ${await signIn()}` });
  const submission = await user.create("submissions", { name: "Monday", type: "DIAGNOSIS" });
  const form = imageForm(await photo());
  renameSync(api.filesDir, `${api.filesDir}-moved`);
  expect((await user.upload(submission, form)).status).toBe(500);
  // The server must not create the folder anew, or new photos would land in an empty folder apart
  // from the old ones.
  expect(existsSync(api.filesDir)).toBe(false);
  renameSync(`${api.filesDir}-moved`, api.filesDir);
  // The second upload has a new key, so it counts as a separate attempt, and the single stored
  // photo shows that the first left nothing.
  expect((await user.upload(submission, form)).status).toBe(200);
  expect(await user.storedPhotos(submission)).toHaveLength(1);
});

// The empty text stands for input that just closes, without a command. Each run starts with a
// restart because the run before it ended the server.
test.each(["shutdown\n", ""])("exits with code 0 when its input ends with %j", async (text) => {
  await api.restart();
  expect(await api.closeInput(text)).toBe(0);
});

test("refuses a database with a newer schema", async () => {
  await api.sql("INSERT INTO schemaversion (version) VALUES (999)");
  await expect(api.restart()).rejects.toThrow("The database has schema version 999");
  // The server did not start, but the database still answers. Without this cleanup every later
  // start would be refused too.
  await api.sql("DELETE FROM schemaversion WHERE version = 999");
  await api.restart();
});
