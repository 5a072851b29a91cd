/*
 * Checks where the program's traffic goes when the user sets a proxy that asks for a password. The
 * single test runs in a fixed order: an unreachable system proxy, a wrong password, a retry, the
 * right password, a restart. The proxy counts its connections and the gateway records its tunnels
 * over the whole run, so later checks build on what earlier steps left there. Small helpers fill
 * in the settings dialog or make the page send an API call or an image request.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type CloudProgram, startTestCloud, WEB_HOST } from "./cloud/index.ts";
import { PROXY_USER, startProxy } from "./cloud/proxies.ts";

/**
 * The settings dialog must already be open. Waiting for it to hide keeps the caller's next check
 * from running while the dialog is still up.
 */
async function saveProxy({ page }: CloudProgram, url: string, password: string): Promise<void> {
  await page.locator("#settingProxyMode").selectOption("manual");
  await page.locator("#settingProxyUrl").fill(url);
  await page.locator("#settingProxyUsername").fill(PROXY_USER.username);
  await page.locator("#settingProxyPassword").fill(password);
  await page.locator("#settingSaveButton").click();
  await page.locator("#settingsDialog").waitFor({ state: "hidden" });
}

const callApi = ({ page }: CloudProgram) =>
  page.evaluate(() => OrbelleDesktopAPI.createProject({ name: "Study" }));

/**
 * Yields the status even for a 404, because `fetch` rejects on network failures but not on error
 * statuses.
 */
const loadImage = ({ page }: CloudProgram, route: string) =>
  page.evaluate(`fetch("/${route}?url=https://pictures.orbelle.test/").then(({ status }) => status)`);

test("the proxy that the user enters carries all traffic, and sees a wrong password only once", async () => {
  const cloud = await startTestCloud();
  onTestFinished(cloud.stop);
  const proxy = await startProxy("http", cloud.gateway);
  onTestFinished(proxy.stop);
  cloud.sites["pictures.orbelle.test"] = (_request, response) => {
    response.writeHead(200, { "content-type": "image/png" }).end("png");
  };
  // The system's proxy is unreachable, so only the user's can lead to the cloud.
  let program = await cloud.startProgram({ signedInAs: "eva", env: { https_proxy: "127.0.0.1:9" } });
  const { page } = program;
  const shownError = () => page.locator("#cloudLoadErrorCode:visible").textContent();
  await page.locator("#modeCloudTab").click();
  await expect.poll(shownError).toBe("ERR_PROXY_CONNECTION_FAILED (-130)");

  await page.locator("#cloudLoadProxySettingsButton").click();
  await saveProxy(program, proxy.url, "wrong-password");
  await expect.poll(shownError).toBe("ERR_PROXY_AUTH_REQUESTED (-127)");
  expect(await callApi(program)).toMatchObject({ ok: false, details: { code: "ERR_PROXY_AUTH_REQUESTED" } });
  expect([await loadImage(program, "_image_"), await loadImage(program, "_avatar_")]).toEqual([404, 404]);
  // The page load, the API call and two image requests together cost one connection, so the
  // refused password was not tried again for them. Retry then adds one, which makes 2.
  expect(proxy.connections()).toBe(1);
  await page.locator("#cloudLoadRetryButton").click();
  await expect.poll(proxy.connections).toBe(2);

  await page.locator("#cloudLoadProxySettingsButton").click();
  await saveProxy(program, proxy.url, PROXY_USER.password);
  await page.frameLocator("iframe").getByRole("heading", { name: "Capillaroscopies", exact: true }).waitFor();
  expect([await loadImage(program, "_image_"), await loadImage(program, "_avatar_")]).toEqual([200, 200]);

  program = await program.restart();
  // Nothing is entered after the restart, so this call succeeds only if the proxy and its password
  // were kept.
  expect(await callApi(program)).toMatchObject({ ok: true });
  await expect
    .poll(() => cloud.gateway.tunnels, { message: "the update check" })
    .toContain("www.orbelle.example:443");
  expect(cloud.gateway.tunnels).toContain(`${WEB_HOST}:443`);
  expect(
    cloud.gateway.tunnels.filter((host) => !host.includes(".orbelle.")),
    "the browser's own",
  ).toEqual([]);
  expect(program.log() + readFileSync(join(program.userData, "settings.json"))).not.toMatch(
    /(right|wrong)-password/,
  );
});
