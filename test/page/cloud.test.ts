import { afterAll, expect, test } from "vitest";
import type { AppBootstrapData, AppSettings } from "../../src/shared/contract/index.ts";
import { held } from "./cloud-page.ts";
import {
  type Answers,
  bootstrap,
  camera,
  closeBrowser,
  type OpenPage,
  openPage,
  settings,
} from "./open-page.ts";
import { seriousProblems } from "./serious-problems.ts";

afterAll(closeBrowser);

const WEB = "https://app.test/web/";

function open(stored: Partial<AppSettings> = {}, answers: Answers = {}, localRuntime?: { enabled: true }) {
  const config = { ...bootstrap.config, webApplicationURL: WEB };
  const record = {
    ...bootstrap,
    config,
    cameras: [camera],
    settings: { ...settings, ...stored },
    localRuntime,
  };
  const selectCamera = { camera, format: camera.formats[0], sessionId: 1 };
  return openPage({ answers: { bootstrap: record, selectCamera, ...answers } });
}

const sent = ({ calls }: OpenPage, member: string) =>
  calls.filter((call) => call.member === member).map(({ payload }) => payload);

const fail = (opened: OpenPage, errorDescription: string, errorCode: number) =>
  opened.emit("onCloudViewEvent", {
    type: "failed",
    failure: { errorCode, errorDescription, url: `${WEB}list?patient=7` },
  });

test.each([
  ["the last screen was the cloud", { lastUiMode: "cloud" }, undefined, true],
  ["the program runs in local mode", { lastUiMode: "capture" }, { enabled: true }, false],
] as const)("the page starts in the web view, without a camera, when %s", async (_, stored, local, tabs) => {
  const opened = await open(stored, {}, local);
  await expect.poll(() => sent(opened, "loadCloudWebviewUrl")).toEqual([{ webContentsId: 2, url: WEB }]);
  await opened.page.waitForFunction("cameraSelect.value !== ''");
  await opened.settled();
  expect(await opened.page.isVisible("#modeTabs")).toBe(tabs);
  // It would be shown over the patient's record.
  expect(await opened.page.getAttribute("#cloudWebview", "title")).toBeNull();
  expect([...sent(opened, "selectCamera"), ...sent(opened, "requestPreviewPort")]).toEqual([]);
});

test("the tabs appear when the start-up data has chosen the screen", async () => {
  const { page, answers } = await open({ lastUiMode: "cloud" });
  const start = held<AppBootstrapData>();
  const record = answers.bootstrap as AppBootstrapData;
  answers.bootstrap = () => start.response;
  await page.reload();
  expect(await page.isVisible("#modeTabs")).toBe(false);
  start.release(record);
  await page.click("#modeCaptureTab");
  await page.waitForFunction("cameraSelect.value !== ''");
  expect(await page.isVisible("#captureModeRoot")).toBe(true);
});

test("the tabs stop and restart the camera, and the web view keeps its page", async () => {
  const opened = await open();
  const cameraCalls = () =>
    opened.calls.map(({ member }) => member).filter((m) => /^(stop|select)Camera$/.test(m));
  await opened.page.click("#modeCloudTab");
  await expect.poll(cameraCalls).toEqual(["selectCamera", "stopCamera"]);
  await opened.page.waitForFunction("document.activeElement === cloudWebview");
  await opened.page.press("#modeCloudTab", "ArrowRight");
  await expect.poll(cameraCalls).toEqual(["selectCamera", "stopCamera", "selectCamera"]);
  await opened.page.click("#modeCloudTab");
  await opened.settled();
  expect(sent(opened, "loadCloudWebviewUrl")).toHaveLength(1);
  expect(sent(opened, "updateSettings")).toContainEqual({ lastUiMode: "cloud" });
});

test("history keys and commands act only on the cloud screen", async () => {
  const opened = await open({ lastUiMode: "cloud" });
  const step = async () => {
    await opened.page.press("#openSettingsButton", "Alt+ArrowLeft");
    await opened.emit("onAppCommand", { command: "browser-forward" });
  };
  await expect.poll(() => sent(opened, "loadCloudWebviewUrl")).toHaveLength(1);
  // The web view takes the focus in the next animation frame, and would swallow the key.
  await opened.page.evaluate("new Promise(requestAnimationFrame)");
  await step();
  await opened.page.click("#modeCaptureTab");
  await step();
  await opened.settled();
  expect(sent(opened, "stepCloudWebviewHistory")).toMatchObject([
    { direction: "back" },
    { direction: "forward" },
  ]);
});

test("a load failure names its cause and the proxy, follows the language, and can be retried", async () => {
  const getProxyDiagnostics = () => Promise.reject(new Error("No route"));
  const proxy = { proxyMode: "manual", proxyUrl: "https://proxy.test:3128", proxyUsername: "eva" } as const;
  const opened = await open({ lastUiMode: "cloud", ...proxy }, { getProxyDiagnostics });
  const text = (id: string) => expect.poll(() => opened.page.innerText(id));
  await expect.poll(() => sent(opened, "loadCloudWebviewUrl")).toHaveLength(1);
  for (const [name, code, hint] of [
    ["ERR_NAME_NOT_RESOLVED", -105, "Check the network connection"],
    ["ERR_PROXY_AUTH_UNSUPPORTED", -202, "The proxy requested authentication"],
    ["ERR_HTTPS_REDIRECT", 0, "The server has redirected to the https address below"],
    ["ERR_CERT_AUTHORITY_INVALID", -202, "Certificate validation failed"],
  ] as const) {
    await fail(opened, name, code);
    await text("#cloudLoadErrorCode").toBe(`${name} (${code})`);
    await text("#cloudLoadErrorHint").toContain(hint);
  }
  await text("#cloudLoadErrorAddress").toBe(`${WEB}list`);
  await text("#cloudLoadProxyDetails").toMatch(/Manual.*proxy\.test.*Could not.*incomplete.*with HTTPS/s);
  await opened.emit("onSettingsChanged", { settings: { ...settings, language: "de" } });
  await text("#cloudLoadErrorHint").toContain("Zertifikat");
  await opened.page.setViewportSize({ width: 1180, height: 760 });
  expect(await seriousProblems(opened.page, "body")).toEqual([]);

  await opened.page.click("#cloudLoadRetryButton");
  await expect
    .poll(() => sent(opened, "loadCloudWebviewUrl").at(-1))
    .toMatchObject({ url: `${WEB}list?patient=7` });
  expect(await opened.page.isVisible("#cloudLoadError")).toBe(false);
});

test("the panel opens the proxy settings, and a changed proxy reloads the web view", async () => {
  const saveProxySettings = { settings, proxy: {}, changed: true };
  const opened = await open({ lastUiMode: "cloud" }, { saveProxySettings });
  await expect.poll(() => sent(opened, "loadCloudWebviewUrl")).toHaveLength(1);
  await fail(opened, "ERR_PROXY_CONNECTION_FAILED", -130);
  await opened.page.click("#cloudLoadProxySettingsButton");
  expect(await opened.page.evaluate("document.activeElement.id")).toBe("settingProxyMode");
  await opened.page.click("#settingSaveButton");
  await expect.poll(() => sent(opened, "loadCloudWebviewUrl")).toHaveLength(2);
});
