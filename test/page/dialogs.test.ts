import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, describe, expect, it } from "vitest";
import { closeBrowser, openPage, settings } from "./open-page.ts";

afterAll(closeBrowser);

describe("the update prompt", () => {
  const release = { version: "4.3.0", notes: "Faster\n<b>bold</b>" };
  const pending = {
    currentVersion: "4.2.0",
    latestVersion: "4.3.0",
    releases: [release, { version: "4.2.1", notes: "" }],
  };

  it("opens once for both the event and the start-up query, with the notes as plain text", async () => {
    const { page, emit } = await openPage({ answers: { getPendingUpdate: pending } });
    await page.locator("#updateDialog[open]").waitFor();
    await emit("onUpdateAvailable", pending);
    expect(await page.locator("#updateReleaseNotes p").allTextContents()).toEqual([
      "Faster\n<b>bold</b>",
      "No release notes for this version.",
    ]);
  });

  it("stays open when the download page could not be opened", async () => {
    const { page, answers, calls } = await openPage({
      answers: { getPendingUpdate: pending, updateAction: { handled: false } },
    });
    await page.getByRole("button", { name: "Download" }).click();
    await expect.poll(() => page.locator("#updateStatus").textContent()).toBe("Unexpected error");
    answers.updateAction = { handled: true };
    await page.getByRole("button", { name: "Skip This Version" }).click();
    await page.locator("#updateDialog").waitFor({ state: "hidden" });
    const actions = calls.filter(({ member }) => member === "updateAction");
    expect(actions.at(-1)?.payload).toEqual({ action: "skip", version: "4.3.0" });
  });
});

it("lists each licence once, however often the dialog is opened while the files are read", async () => {
  const { page, settled } = await openPage({
    answers: {
      readLicense: async ({ path }: { path: string }) => {
        await new Promise((resolve) => setTimeout(resolve, 200));
        if (!path.endsWith("DEPENDENCY-NOTICES.md")) throw new Error("No such file");
        return { text: "MIT" };
      },
    },
  });
  await page.getByRole("button", { name: "Settings" }).click();
  for (let opening = 0; opening < 2; opening += 1) {
    await page.getByRole("button", { name: "View licenses" }).click();
    if (opening === 0) await page.keyboard.press("Escape");
  }
  await settled();
  expect(await page.locator("#licensesList summary").allTextContents()).toEqual(["Runtime dependencies"]);
});

it("the text prompt resolves to the untrimmed text, or to null when cancelled", async () => {
  const { page } = await openPage();
  const { outputFiles } = await build({
    stdin: {
      contents: `import { connectElements } from "./core/dom.ts";
        import { promptText, registerMessageDialogEvents } from "./dialogs/messages.ts";
        connectElements();
        registerMessageDialogEvents();
        globalThis.ask = () => promptText({ message: "Patient ID", defaultValue: " P-0417 " });`,
      resolveDir: fileURLToPath(new URL("../../src/renderer", import.meta.url)),
    },
    bundle: true,
    write: false,
  });
  await page.evaluate(outputFiles[0]!.text);
  const answers: [string[], string | null][] = [
    [["Enter"], " P-0417 "],
    // The default value is selected, so that typing replaces it.
    [["x", "Enter"], "x"],
    [["Delete", "Enter"], ""],
    [["Escape"], null],
    [["Tab", "Enter"], null],
  ];
  for (const [keys, answer] of answers) {
    const answered = page.evaluate("ask()");
    await page.locator("#textPromptDialog[open]").waitFor();
    for (const key of keys) await page.keyboard.press(key);
    expect(await answered).toBe(answer);
  }
});

it("opens external links in the system browser, in the user's language where available", async () => {
  const { page, calls, emit, settled } = await openPage();
  await page.locator("#brandLockup").press("Enter");
  await page.locator("#openHelpButton").press("Enter");
  await page.getByRole("link", { name: /learning resources/ }).click();
  await page.keyboard.press("Escape");
  await emit("onSettingsChanged", { settings: { ...settings, language: "es" }, source: "settings:update" });
  await page.locator("#openHelpButton").click();
  await page.locator("#helpLearningLink").click();
  await settled();
  const opened = calls.filter(({ member }) => member === "openExternalUrl").map(({ payload }) => payload);
  expect(opened).toEqual([
    { url: "https://www.orbelle.example/?utm_source=orbelle-desktop" },
    { url: "https://www.orbelle.example/learning/?utm_source=orbelle-desktop" },
    { url: "https://es.orbelle.example/aprendizaje/?utm_source=orbelle-desktop" },
  ]);
});
