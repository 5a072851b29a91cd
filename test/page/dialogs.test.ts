import { afterAll, describe, expect, it } from "vitest";
import { closeBrowser, openPage } from "./open-page.ts";

afterAll(closeBrowser);

describe("the update prompt", () => {
  const release = { version: "4.3.0", notes: "Faster\n<b>bold</b>" };
  const pending = {
    currentVersion: "4.2.0",
    latestVersion: "4.3.0",
    releases: [release, { version: "4.2.1", notes: "" }],
  };

  it("comes by two roads into one dialog, its notes as plain text", async () => {
    const { page, emit } = await openPage({ answers: { getPendingUpdate: pending } });
    await page.locator("#updateDialog[open]").waitFor();
    await emit("onUpdateAvailable", pending);
    expect(await page.locator("#updateReleaseNotes p").allTextContents()).toEqual([
      "Faster\n<b>bold</b>",
      "No release notes for this version.",
    ]);
  });

  it("is not done with a download that opened nothing", async () => {
    const { page, answers, calls } = await openPage({
      answers: { getPendingUpdate: pending, updateAction: { handled: false } },
    });
    await page.getByRole("button", { name: "Download" }).click();
    expect(await page.locator("#updateStatus").textContent()).toBe("Unexpected error");
    answers.updateAction = { handled: true };
    await page.getByRole("button", { name: "Skip This Version" }).click();
    await page.locator("#updateDialog").waitFor({ state: "hidden" });
    expect(calls.at(-1)).toEqual({ member: "updateAction", payload: { action: "skip", version: "4.3.0" } });
  });
});

it("lists each licence once, however often the dialog is opened while the files are read", async () => {
  const { page } = await openPage({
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
  await page.locator("#licensesList details").first().waitFor();
  await page.waitForTimeout(300);
  expect(await page.locator("#licensesList summary").allTextContents()).toEqual(["Runtime dependencies"]);
});
