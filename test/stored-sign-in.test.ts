/*
 * Checks how long a sign-in lasts across restarts, with and without a network, a keyring or a
 * server that responds. The tests share one test cloud, and each starts a program of its own in
 * it. They compare what the page and the program's API report with what the computer's keyring
 * holds. Faults injected into the cloud stand for outages, and they are reset after each test so
 * that none reaches the next.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { type CloudProgram, startTestCloud, type TestCloud, USERS, WEB_HOST } from "./cloud/index.ts";
import { processesWith } from "./local-stack.ts";
import { unwrap } from "./steps.ts";

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
});
afterEach(() => cloud.faults.reset());
afterAll(() => cloud.stop());

/**
 * An `undefined` value takes the session bus address out of the environment, and the program then
 * stores no token.
 */
const NO_KEYRING = { DBUS_SESSION_BUS_ADDRESS: undefined };
const storedSessions = ({ computer }: CloudProgram) => computer.keyring.list("Orbelle cloud");

async function isSignedIn({ page }: CloudProgram): Promise<boolean> {
  return unwrap(await page.evaluate(() => OrbelleDesktopAPI.getAuthSession())).authenticated;
}

async function signIn(program: CloudProgram) {
  // The request stays pending while the browser step runs. Awaiting it here would keep that step
  // from starting before the login had ended.
  const result = program.page.evaluate(() => OrbelleDesktopAPI.login({}));
  await program.signInThroughBrowser("max");
  return unwrap(await result);
}

/**
 * Searches the raw bytes of each file at any depth, in both encodings, since a browser may write a
 * string in either one.
 */
function filesContaining(folder: string, secret: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) =>
      (["utf8", "utf16le"] as const).some((encoding) => readFileSync(path).includes(secret, encoding)),
    );
}

test("a sign-in survives a restart without a network, and so does a sign-out", async () => {
  let program = await cloud.startProgram({ settings: { lastUiMode: "capture" } });
  expect(await signIn(program)).toMatchObject({ tokenStored: true, user: USERS.max });
  const [stored] = await storedSessions(program);
  const { token } = JSON.parse(stored!.password);
  // The web view receives the token too, and the browser must not write it to its profile.
  await program.page.locator("#modeCloudTab").click();
  await program.page
    .frameLocator("iframe")
    .getByRole("heading", { name: "Capillaroscopies", exact: true })
    .waitFor();
  // Downloads are the one kind of URL that the browser saves.
  const webApplication = cloud.sites[WEB_HOST]!;
  // Answers one path itself and passes the rest to the handler saved above. Looking that up in
  // `cloud.sites` at request time would find this function again and never end.
  cloud.sites[WEB_HOST] = (request, response) => {
    if (request.url !== "/report.pdf") webApplication(request, response);
    else response.writeHead(200, { "Content-Type": "application/pdf" }).end("Report");
  };
  const report = join(program.home, "report.pdf");
  program.answer({ paths: [report] });
  await program.page.frameLocator("iframe").locator("body").evaluate(`void open("/report.pdf")`);
  await expect.poll(() => existsSync(report)).toBe(true);
  program.process.kill();
  await program.ended;
  // The browser's child processes still write and delete files while they exit.
  await expect.poll(() => processesWith(program.home)).toEqual([]);
  // Looks for the third dot-separated part alone, so a copy is found even if the parts before it
  // are not stored next to it.
  expect(filesContaining(program.home, token.split(".")[2])).toEqual([]);

  cloud.gateway.setOffline(true);
  program = await program.restart();
  // Waits until the check of the token has failed. Before that, the user could still look signed
  // in merely because nothing had been checked yet.
  await expect.poll(program.log).toContain("Auth token validation failed");
  await program.page.locator("#modeCaptureTab").click();
  await expect.poll(() => program.page.locator("#authUser").textContent()).toContain(USERS.max.name);
  expect(await isSignedIn(program)).toBe(true);
  cloud.gateway.setOffline(false);

  await program.page.evaluate(() => OrbelleDesktopAPI.updateSettings({ language: "de" }));
  // The network is back, so a German workspace name shows both that the stored sign-in still works
  // for requests and that the new language reaches the server.
  const workspace = unwrap(await program.page.evaluate(() => OrbelleDesktopAPI.cloudBootstrap({})));
  expect(workspace.organizations[0]?.name).toBe("Ihr privater Arbeitsbereich");

  await program.page.locator("#logoutButton").click();
  await program.page.locator("#loginButton").waitFor();
  // The second restart shows that the sign-out was kept, not just shown on the page.
  program = await program.restart();
  expect(await isSignedIn(program)).toBe(false);
  expect(await storedSessions(program)).toEqual([]);
  expect(program.log()).not.toContain(USERS.max.email);
  await program.stop();
});

test("without a keyring a sign-in lasts for the run, and a sign-out still holds", async () => {
  let program = await cloud.startProgram({ signedInAs: "eva", env: NO_KEYRING });
  expect(await signIn(program)).toMatchObject({ authenticated: true, tokenStored: false });
  await program.page.evaluate(() => OrbelleDesktopAPI.logout());
  // The sign-in above stored nothing, so this entry is the one the program was started with.
  // Without a keyring the sign-out cannot remove it.
  expect(await storedSessions(program)).toHaveLength(1);

  // With the keyring back, the old entry is readable again. It must not sign the user in, and the
  // start has to delete it.
  program = await program.restart(program.computer.keyring.env);
  expect(await isSignedIn(program)).toBe(false);
  expect(await storedSessions(program)).toEqual([]);
  await program.stop();
});

test("a silent server does not hold up the start with a local account", async () => {
  const program = await cloud.startProgram({ config: { useLocalLogin: true } });
  const headers = { "Set-Cookie": `_orbelle_session=${cloud.tokenFor("eva")}` };
  cloud.faults.inject(/auth\/login/, { status: 200, headers });
  const credentials = { email: USERS.eva.email, password: "correct horse" };
  unwrap(await program.page.evaluate((typed) => OrbelleDesktopAPI.login(typed), credentials));
  let respond = () => {};
  // The executor runs at once, so `respond` already holds the resolver when the fault is injected.
  const silence = new Promise<undefined>((resolve) => {
    respond = () => resolve(undefined);
  });
  cloud.faults.inject(/roles/, () => silence, Number.POSITIVE_INFINITY);
  const restarted = await program.restart();
  // Neither outcome is in the log, so the check is still open while the program already runs with
  // the user signed in.
  expect(restarted.log()).not.toMatch(/Startup auth validation (kept|ended)/);
  expect(await isSignedIn(restarted)).toBe(true);
  // Ends the silence before the stop, so that no held request outlasts the test.
  respond();
  await restarted.stop();
});

test("a stored token that the API rejects signs the user out on the page", async () => {
  let reject = () => {};
  const rejection = new Promise<{ status: 401 }>((resolve) => {
    reject = () => resolve({ status: 401 });
  });
  // Holds the rejection back until the page has shown the user's name. An immediate 401 could
  // leave the name empty from the start, and the test would not see it disappear.
  cloud.faults.inject(/admin\/users/, () => rejection, Number.POSITIVE_INFINITY);
  const program = await cloud.startProgram({ signedInAs: "eva", settings: { lastUiMode: "capture" } });
  await expect.poll(() => program.page.locator("#authUser").textContent()).toContain(USERS.eva.name);
  reject();
  await expect.poll(() => program.page.locator("#authUser").textContent()).toBe("");
  await expect.poll(() => storedSessions(program)).toEqual([]);
  await program.stop();
});
