import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { MemoryCredentialStore } from "../../../../test/cloud/memory-credential-store.ts";
import { AuthStorage } from "./auth-storage.ts";

const SERVICE = "Test service";
const EXPIRED = `header.${Buffer.from('{"exp":1}').toString("base64url")}.signature`;

async function setUp(entries: Record<string, object | string> = {}, platform: NodeJS.Platform = "linux") {
  const storageDir = mkdtempSync(join(tmpdir(), "auth-storage-"));
  onTestFinished(() => rmSync(storageDir, { recursive: true }));
  const store = new MemoryCredentialStore();
  for (const [account, secret] of Object.entries(entries)) {
    await store.set(SERVICE, account, typeof secret === "string" ? secret : JSON.stringify(secret));
  }
  /** A new instance stands for a new start of the program. */
  const start = () => new AuthStorage({ serviceName: SERVICE, storageDir, credentialStore: store, platform });
  const accounts = async () => (await store.list(SERVICE)).map(({ account }) => account);
  return { store, start, accounts };
}

test("loads the newest fresh entry, deletes expired ones and leaves foreign ones", async () => {
  const { start, accounts } = await setUp({
    old: { token: "old", createdAt: "2026-01-01T00:00:00.000Z" },
    new: { token: "new", createdAt: "2026-02-01T00:00:00.000Z" },
    expired: { token: EXPIRED, createdAt: "2026-03-01T00:00:00.000Z" },
    undated: { token: "undated", createdAt: "some day" },
    foreign: "null",
  });
  expect(await start().load()).toMatchObject({ token: "new", email: "new" });
  expect(await accounts()).toEqual(["old", "new", "undated", "foreign"]);
});

test("a save replaces other accounts, but not when it fails", async () => {
  const { store, start, accounts } = await setUp({ max: { token: "old" } });
  store.failing = /^set/;
  expect(await start().save("eva", "new")).toBe(false);
  expect(await accounts()).toEqual(["max"]);
  store.failing = null;
  expect(await start().save("", "new")).toBe(true);
  expect(await accounts()).toEqual(["__auth0__"]);
});

test("an earlier user's session does not return after a sign-in that could not be saved", async () => {
  const { store, start } = await setUp({ max: { token: "old" } });
  store.failing = /./;
  await start().save("eva", "new");
  store.failing = null;
  expect(await start().load()).toBeNull();
});

test("an unawaited sign-out does not remove the next sign-in", async () => {
  const storage = (await setUp({ eva: { token: "old" } })).start();
  void storage.clear();
  await storage.save("eva", "new");
  expect(await storage.load()).toMatchObject({ token: "new" });
});

test.each([
  [/^delete eva/, ["eva"]],
  [/^list/, ["eva", "max"]],
])("a sign-out holds although %s fails", async (failing, left) => {
  const { store, start, accounts } = await setUp({ eva: { token: "a" }, max: { token: "b" } });
  store.failing = failing;
  await start().clear();
  store.failing = null;
  expect(await accounts()).toEqual(left);
  expect(await start().load()).toBeNull();
  expect(await accounts()).toEqual([]);
});

test("a signed-out entry does not return when the next user's token expires", async () => {
  const { store, start } = await setUp({ eva: { token: "a" } });
  store.failing = /^delete eva/;
  await start().clear();
  await start().save("max", "b");
  expect(await start().load()).toMatchObject({ email: "max" });
  await start().save("max", EXPIRED);
  expect(await start().load()).toBeNull();
});

test("a keyring that is locked for one start does not sign the user out", async () => {
  const { store, start } = await setUp();
  await start().save("eva", "a");
  store.failing = /./;
  expect(await start().load()).toBeNull();
  store.failing = null;
  expect(await start().load()).toMatchObject({ token: "a" });
});

test("on macOS the keychain is not read before a credential has been saved", async () => {
  const { store, start } = await setUp({}, "darwin");
  const list = vi.spyOn(store, "list");
  await start().load();
  await start().clear();
  await start().save("eva", "a");
  expect(list).not.toHaveBeenCalled();
  expect(await start().load()).toMatchObject({ token: "a" });
});
