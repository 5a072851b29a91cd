/*
 * Tests `ProxyService` against a real settings store in a temporary folder, an in-memory
 * credential store and a mocked network proxy. The cases start from `setUp`, which saves one
 * manual proxy with a password. They then change, break or restart something and compare what the
 * service reports with the stored password and with the one last handed to the network proxy.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { MemoryCredentialStore } from "../../../test/cloud/memory-credential-store.ts";
import type { ProxySaveRequest } from "../../shared/contract/index.ts";
import { AppSettingsStore } from "../foundation/settings/app-settings.ts";
import { ProxyService } from "./proxy-service.ts";

const SAVED = { mode: "manual", url: "http://proxy.test:3128", username: "eva" } as const;
/**
 * The outer spaces matter: the comparisons below fail if any step trims the password.
 */
const PASSWORD = " p@ss word ";

/** A service with the settings above and their password. */
async function setUp() {
  const storageDir = mkdtempSync(join(tmpdir(), "proxy-service-"));
  onTestFinished(() => rmSync(storageDir, { recursive: true }));
  const networkProxy = { configure: vi.fn(), resolve: vi.fn(), retryAuthentication: vi.fn() };
  const credentialStore = new MemoryCredentialStore();
  // Calling this a second time acts as a restart: the new service shares the folder, credential
  // store and mock with the first, but holds no password in memory.
  const start = async () => {
    const settingsStore = new AppSettingsStore("en", storageDir);
    const service = new ProxyService({ settingsStore, storageDir, networkProxy, credentialStore });
    await service.initialize();
    return service;
  };
  const service = await start();
  await service.save({ ...SAVED, password: PASSWORD });
  return {
    service,
    start,
    networkProxy,
    credentialStore,
    storedPassword: () => credentialStore.get("Orbelle network proxy", `proxy:${basename(storageDir)}`),
    // Null when the latest `configure` call carried no credentials, so it compares directly with
    // the `null` rows below.
    appliedPassword: () => networkProxy.configure.mock.lastCall?.[1]?.password ?? null,
  };
}

// The first two rows save what is already there. Switching to `max` without a password drops the
// password of `eva`, and `clearPassword` wins over a password typed in the same request.
test.each<[Partial<ProxySaveRequest>, boolean, string | null]>([
  [{}, false, PASSWORD],
  [{ password: PASSWORD }, false, PASSWORD],
  [{ password: "other" }, true, "other"],
  [{ mode: "system" }, true, PASSWORD],
  [{ mode: "direct", username: "max" }, true, null],
  [{ username: "" }, true, null],
  [{ clearPassword: true, password: "ignored" }, true, null],
])("saving %j reports changed: %s and leaves the password %j", async (change, changed, password) => {
  const { service, networkProxy, storedPassword, appliedPassword } = await setUp();
  const result = await service.save({ ...SAVED, ...change });
  expect(result).toMatchObject({ changed, proxy: { passwordConfigured: password !== null } });
  expect([await storedPassword(), appliedPassword()]).toEqual([password, password]);
  // The save in `setUp` changes the settings and so applies them, which leaves this count at zero
  // before the save under test.
  expect(networkProxy.retryAuthentication).toHaveBeenCalledTimes(changed ? 0 : 1);
});

test.each<[Partial<ProxySaveRequest>, string]>([
  [{ url: "" }, "PROXY_URL_REQUIRED"],
  [{ username: "max" }, "PROXY_PASSWORD_REQUIRED"],
  [{ username: "max", password: "other" }, "PROXY_PASSWORD_SAVE_FAILED"],
  [{ username: "" }, "PROXY_PASSWORD_CLEAR_FAILED"],
])("saving %j to a read-only keyring fails with %s and changes nothing", async (change, code) => {
  const { service, credentialStore, appliedPassword } = await setUp();
  // Set only after `setUp`, whose own save has to get its password into the store.
  credentialStore.failing = /^(set|delete)/;
  await expect(service.save({ ...SAVED, ...change })).rejects.toMatchObject({ code });
  expect(service.getSettings()).toMatchObject({ ...SAVED, passwordConfigured: true });
  expect(appliedPassword()).toBe(PASSWORD);
});

test("a password that cannot be read at the start counts as not configured", async () => {
  const { start, credentialStore, appliedPassword } = await setUp();
  // The running service would still have the password in memory, so only a fresh start has to read
  // it and meets the failure.
  credentialStore.failing = /./;
  expect((await start()).getSettings()).toMatchObject({ ...SAVED, passwordConfigured: false });
  expect(appliedPassword()).toBeNull();
});

test("diagnostics resolve only web URLs, and survive a failure", async () => {
  const { service, networkProxy } = await setUp();
  await service.save({ mode: "system" });
  networkProxy.resolve
    .mockResolvedValueOnce("PROXY a:1; DIRECT")
    .mockRejectedValueOnce(new Error("No script"));
  const results = [];
  // The file URL never reaches `resolve`, so the two prepared answers are left for the two web
  // URLs. Awaiting each call in turn keeps them in that order.
  for (const url of ["file:///etc", "https://a.test/", "https://a.test/"])
    results.push(await service.diagnostics(url));
  expect(results).toMatchObject([
    { usingProxy: false, resolvedRoute: null, resolutionFailed: false },
    { usingProxy: true, resolvedRoute: "PROXY a:1; DIRECT", configuredUrl: null },
    { usingProxy: false, resolvedRoute: null, resolutionFailed: true },
  ]);
});
