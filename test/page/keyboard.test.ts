import { afterAll, beforeEach, describe, expect, it } from "vitest";
import { bootstrap, camera, closeBrowser, type OpenPage, openPage, settings } from "./open-page.ts";

afterAll(closeBrowser);

const handsFreeShortcuts = { nextFinger: "KeyN", capture: "Ctrl+F4" };

describe("the keyboard", () => {
  let opened: OpenPage;
  const photos = () => opened.calls.filter(({ member }) => member === "capturePhoto").length;
  const position = () => opened.page.locator("#positionStamp b").textContent();

  beforeEach(async () => {
    opened = await openPage({
      answers: {
        bootstrap: { ...bootstrap, cameras: [camera], settings: { ...settings, handsFreeShortcuts } },
        selectCamera: { camera, format: camera.formats[0], startResult: 0, sessionId: 1 },
        // A rejected request leaves the page ready for the next photo.
        capturePhoto: () => {
          throw new Error("Not now");
        },
      },
    });
    await opened.emit("onCameraStatus", { cameraKey: camera.key, sessionId: 1, state: "ready", message: "" });
  });

  it("takes photos with the pedal keys, unless a field or a dialog has the focus", async () => {
    const { page } = opened;
    const pedals = ["F4", "F10", "F11", "F12", "Space", "Control+Alt+c", "Control+F4"];
    for (const [index, key] of pedals.entries()) {
      await page.keyboard.press(key);
      await expect.poll(photos).toBe(index + 1);
      await page.locator("#captureButton:enabled").waitFor();
    }
    await page.keyboard.press("Shift+F4");
    await page.locator("#fingerButtons button").nth(2).focus();
    await page.keyboard.press("Space");
    expect(await position()).toBe("L4/A");
    await page.keyboard.press("F1");
    await page.keyboard.press("F4");
    expect(await page.locator("#helpDialog").isVisible()).toBe(true);
    await page.keyboard.press("Escape");
    await opened.settled();
    expect(photos()).toBe(7);
  });

  it.each([[["Control", "Alt", "c"]], [["F4"]], [["Space"]]])(
    "takes one photo while a pedal holds %j",
    async (keys) => {
      const { page } = opened;
      for (const key of keys) await page.keyboard.down(key);
      await expect.poll(photos).toBe(1);
      await page.locator("#captureButton:enabled").waitFor();
      await page.keyboard.down(keys.at(-1)!);
      await opened.settled();
      expect(photos()).toBe(1);
    },
  );

  it("moves between sectors and fingers with built-in and custom shortcuts", async () => {
    const { page } = opened;
    for (const key of ["F3", "F3", "F2", "F6", "n", "F5"]) await page.keyboard.press(key);
    expect(await position()).toBe("L3/B");
  });

  it("returns the focus to a menu's button after closing the menu", async () => {
    const { page } = opened;
    const focused = () => page.evaluate("document.activeElement.id");
    for (const [button, field] of [
      ["captureOptionsButton", "captureDelaySelect"],
      ["videoRecordingOptionsButton", "videoRecordingDelaySelect"],
    ] as const) {
      await page.locator(`#${button}`).press("Enter");
      await expect.poll(focused).toBe(field);
      await page.keyboard.press("Escape");
      expect(await focused()).toBe(button);
    }
  });

  it("refocuses a button that was disabled during its action, unless it was clicked", async () => {
    const { page, answers } = opened;
    const button = page.locator("#captureButton");
    const focused = () => page.evaluate("document.activeElement.id");
    let refuse = () => {};
    answers.capturePhoto = () =>
      new Promise((_, reject) => {
        refuse = () => reject(new Error("Not now"));
      });
    for (const [use, found] of [
      [() => button.press("Enter"), "captureButton"],
      [() => button.click(), ""],
    ] as const) {
      const before = photos();
      await use();
      await expect.poll(photos).toBe(before + 1);
      await expect.poll(focused).toBe("");
      refuse();
      await page.locator("#captureButton:enabled").waitFor();
      expect(await focused()).toBe(found);
    }
  });

  it("reaches every control of the capture screen, with a visible focus ring", async () => {
    const { page } = opened;
    const expected =
      await page.evaluate(`[...document.querySelectorAll("button, select, input, [tabindex='0']")]
      .filter((e) => e.checkVisibility({ visibilityProperty: true }) && !e.disabled && e.tabIndex >= 0 && !e.closest("dialog")).map((e) => e.outerHTML)`);
    const reached: unknown[] = [];
    for (let step = 0; step < (expected as string[]).length; step += 1) {
      await page.keyboard.press("Tab");
      reached.push(await page.evaluate("document.activeElement.outerHTML"));
      expect(await page.evaluate("getComputedStyle(document.activeElement).outlineStyle")).toBe("solid");
    }
    expect(reached).toEqual(expected);
  });
});
