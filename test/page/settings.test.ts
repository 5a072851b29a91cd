/*
 * Opens the Settings dialog with scripted answers and checks what a save sends, what it shows and
 * where it leaves the dialog and the focus. A save makes two requests, first the proxy and then
 * everything else, so the tests let either of them fail and check what is kept. Others look at
 * problems that are reported after a successful save, and at the recording of shortcuts. The
 * helper records all calls in order, and `saved` picks out the settings requests.
 */
import { afterAll, describe, expect, it } from "vitest";
import { I18N } from "../../src/renderer/i18n/tables.ts";
import { type Answers, bootstrap, closeBrowser, openPage, settings } from "./open-page.ts";

afterAll(closeBrowser);

async function openSettings(answers: Answers = {}) {
  const opened = await openPage({ answers });
  const { page, calls } = opened;
  await page.getByRole("button", { name: "Settings" }).click();
  await opened.settled();
  // Filters the calls anew each time, so it can be polled while a save is still running.
  const saved = () => calls.filter(({ member }) => member === "updateSettings").map(({ payload }) => payload);
  const save = () => page.getByRole("button", { name: "Save", exact: true }).click();
  return {
    ...opened,
    saved,
    save,
    dialog: page.locator("#settingsDialog"),
    error: page.locator("#errorDialogMessage"),
  };
}

/**
 * Makes an answer that fails with the given code. The message is the same each time, so a test
 * that expects a specific text shows that the page chose it by the code.
 */
const refuse = (code: string) => () => {
  throw Object.assign(new Error("Refused"), { code });
};

describe("the Settings dialog", () => {
  it("saves the proxy first, then all other settings in one request", async () => {
    const { page, calls, saved, save, dialog } = await openSettings();
    await page.getByLabel("Auto-advance photos").uncheck();
    await page.getByLabel("Show photo after capture").selectOption("5");
    for (const sector of ["A", "B", "C", "D"]) await page.getByLabel(`Show ${sector} sector`).uncheck();
    await save();
    await dialog.waitFor({ state: "hidden" });
    // Keeps only the requests that write something, since the dialog also reads data while it
    // opens.
    const order = calls.map(({ member }) => member).filter((member) => /save|update/.test(member));
    expect(order).toEqual(["saveProxySettings", "updateSettings"]);
    expect(saved()[0]).toMatchObject({
      autoAdvancePhotos: false,
      captureReviewSeconds: 5,
      sectorsToShow: [],
    });
    // The switch on the main screen has to follow the setting that was changed in the dialog.
    expect(await page.locator("#autoAdvanceToggle").isChecked()).toBe(false);
  });

  it("stays open for a manual proxy without a URL, with the field focused and nothing saved", async () => {
    const { page, saved, save, dialog, error } = await openSettings({
      saveProxySettings: refuse("PROXY_URL_REQUIRED"),
    });
    await page.getByText("Advanced settings").click();
    await page.getByLabel("Network proxy").selectOption("manual");
    // The second click folds the section up again, so the dialog must unfold it before it can
    // focus the URL field inside.
    await page.getByText("Advanced settings").click();
    await save();
    await expect.poll(() => error.textContent()).toBe("Enter a proxy URI for manual proxy mode.");
    // Escape must close only the error on top. The Settings dialog below stays open.
    await page.keyboard.press("Escape");
    await expect.poll(() => page.evaluate("document.activeElement.id")).toBe("settingProxyUrl");
    expect(await dialog.isVisible()).toBe(true);
    // The proxy comes first in a save, so its refusal also keeps the other settings from being
    // sent.
    expect(saved()).toEqual([]);
  });

  it("returns the focus to Save after an error dialog, for keyboard users", async () => {
    // Replaced when the proxy request arrives, so the test decides when the save fails.
    let fail = () => {};
    const { page, calls, error } = await openSettings({
      saveProxySettings: () =>
        new Promise((_, reject) => {
          fail = () => reject(new Error("Not now"));
        }),
    });
    const focused = () => page.evaluate("document.activeElement.id");
    await page.getByRole("button", { name: "Save", exact: true }).press("Enter");
    await expect.poll(() => calls.map(({ member }) => member)).toContain("saveProxySettings");
    // While the save is pending, the focus is on an element without an id and so has left the
    // button. This is the state from which it must find its way back.
    await expect.poll(focused).toBe("");
    fail();
    await error.getByText("Not now").waitFor();
    await page.keyboard.press("Enter");
    await expect.poll(focused).toBe("settingSaveButton");
  });

  it("reports that the proxy was saved when only the other settings failed", async () => {
    const { page, calls, save, dialog } = await openSettings({
      saveProxySettings: { settings, proxy: {}, changed: true },
      updateSettings: refuse("ENOSPC"),
    });
    // The password field is in the folded section and cannot be filled before this click.
    await page.getByText("Advanced settings").click();
    await page.getByLabel("Proxy password (optional)").fill("secret");
    await save();
    await expect
      .poll(() => calls.find(({ member }) => member === "showWarningDialog")?.payload)
      .toMatchObject({
        title: "Settings Could Not Be Saved",
        message: expect.stringMatching(/^The proxy settings were applied, but your other settings were not/),
      });
    expect(await dialog.isVisible()).toBe(true);
    // The proxy request succeeded, password included, so the field is emptied although the save as
    // a whole failed.
    expect(await page.getByLabel("Proxy password (optional)").inputValue()).toBe("");
  });

  it("asks before panoramic photos are switched on, and saves the rest without them when declined", async () => {
    const { page, calls, saved, save, dialog } = await openSettings({ showConfirmDialog: false });
    await page.getByLabel("Show ABCD sector").check();
    await save();
    // Declining removes only ABCD from the list. The four single sectors are still saved, and in
    // one request.
    await expect.poll(saved).toMatchObject([{ sectorsToShow: ["A", "B", "C", "D"] }]);
    expect(calls.some(({ member }) => member === "showConfirmDialog")).toBe(true);
    // The warning stays open after Settings closes.
    await dialog.waitFor({ state: "hidden" });
    expect(await page.locator("#errorDialogTitle").textContent()).toBe("Settings");
  });

  it("shows the warning about panoramic photos in the language that the same save has chosen", async () => {
    const { page, save, dialog, error } = await openSettings();
    await page.getByLabel("Show ABCD sector").check();
    await page.getByLabel("Language").selectOption("de");
    await save();
    await dialog.waitFor({ state: "hidden" });
    // The language and the sector change in the same save, so the warning must be worded after the
    // new language has taken effect.
    expect(await error.textContent()).toBe(I18N.de.abcdWarning);
    expect(await page.locator("#errorDialogTitle").textContent()).toBe(I18N.de.settingsDialogTitle);
  });

  it("stays open after saving when quality assessment cannot run", async () => {
    // Quality assessment is requested but neither active nor starting up, which is the case that
    // has to be reported with its reason.
    const { page, save, dialog, error, saved } = await openSettings({
      getQualityStatus: { requested: true, active: false, initializing: false, reason: "No models" },
    });
    await page.getByLabel("Enable quality assessment").check();
    await page.getByLabel("Language").selectOption("de");
    await save();
    await expect
      .poll(() => error.textContent())
      .toBe(I18N.de.qualityStatusUnavailable.replace("{reason}", "No models"));
    // The settings were saved all the same. The dialog stays open because of the problem, not
    // because of a failed save.
    expect(saved()).toHaveLength(1);
    expect(await dialog.isVisible()).toBe(true);
    // In the new language, including the rows that are built in code.
    expect(await page.locator(".shortcut-row span").first().textContent()).toBe(
      I18N.de.handsFreeActionCapture,
    );
  });

  it("names the keys that were refused, and says when the settings are not on the disk", async () => {
    const { page, save, dialog, error } = await openSettings({
      // The reply repeats the patch but empties the shortcuts, which is how the page learns that a
      // key was refused. The order matters: placed before the patch, the empty object would be
      // overwritten. `unsaved` adds the second problem.
      updateSettings: (patch) => ({ ...settings, ...Object(patch), handsFreeShortcuts: {}, unsaved: true }),
    });
    await page.getByRole("button", { name: "Record Next sector" }).click();
    // While a recording runs, Tab is taken as the shortcut instead of moving the focus.
    await page.keyboard.press("Tab");
    await page.getByLabel("Language").selectOption("de");
    await save();
    const refused = I18N.de.handsFreeRefused.replace("{keys}", "Tab (Nächster Sektor)");
    // Both problems share one dialog, with an empty line between them.
    await expect.poll(() => error.textContent()).toBe(`${I18N.de.settingsNotOnDisk}\n\n${refused}`);
    expect(await page.locator(".settings-saved-toast").count()).toBe(0);
    expect(await dialog.isVisible()).toBe(true);
  });

  it("records a shortcut, and rejects one that is already assigned", async () => {
    const { page, saved, save, error } = await openSettings({
      bootstrap: { ...bootstrap, settings: { ...settings, handsFreeShortcuts: { gscopeFocusUp: "KeyU" } } },
    });
    // Clicks the record button of an action and then presses the keys in turn. Without keys, the
    // recording is left running.
    const record = async (action: string, ...keys: string[]) => {
      await page.getByRole("button", { name: `Record ${action}`, exact: true }).click();
      for (const key of keys) await page.keyboard.press(key);
    };
    const field = page.getByRole("textbox", { name: "Remove selected element" });
    // Shift alone does not end the recording, so the combination after it is the one that counts.
    await record("Remove selected element", "Shift", "Control+Alt+KeyD");
    expect(await field.inputValue()).toBe("Ctrl+Alt+KeyD");
    // Escape abandons the recording and is not recorded itself, so the earlier shortcut stays.
    await record("Remove selected element", "Escape");
    expect(await field.inputValue()).toBe("Ctrl+Alt+KeyD");
    // The window loses the focus.
    await record("Remove selected element");
    await page.evaluate("dispatchEvent(new Event('blur'))");
    expect(await field.inputValue()).toBe("Ctrl+Alt+KeyD");

    // The key that starts the recording is held a little too long.
    await page.getByRole("button", { name: "Record Remove selected element" }).focus();
    // Runs twice. The second press without a release is a repeated keydown: the first starts the
    // recording, and the repeat must not be taken as the shortcut.
    for (const _ of "12") await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    // Still recorded, which shows that the held Enter did not end the recording.
    await page.keyboard.press("PageDown");
    expect(await field.inputValue()).toBe("PageDown");

    // Built-in keys, and a key assigned in a hidden row.
    for (const [key, conflict] of [
      ["F4", "F4 cannot be assigned to both “Remove selected element” and “Capture”."],
      ["F1", "F1 cannot be assigned to both “Remove selected element” and “Help”."],
      ["u", "KeyU cannot be assigned to both “Smart G-Scope focus +1” and “Remove selected element”."],
    ] as const) {
      // The conflict is found when saving, not when recording, so each round needs both steps.
      await record("Remove selected element", key);
      await save();
      await expect.poll(() => error.textContent()).toBe(`${conflict} Choose a different combination.`);
      await page.getByRole("button", { name: "OK" }).click();
    }
    // None of the three attempts sent anything, so the save further down is the first.
    expect(saved()).toEqual([]);

    // Backspace clears the shortcut. The field still holds the u of the last round, which would
    // block this save too.
    await record("Remove selected element", "Backspace");
    // F4 is already the built-in key of Capture, and giving an action its own key is no conflict.
    await record("Capture", "F4");
    await save();
    await expect
      .poll(saved)
      .toMatchObject([{ handsFreeShortcuts: { capture: "F4", gscopeFocusUp: "KeyU" } }]);
  });
});

it("reverts the auto-advance switch when saving fails", async () => {
  const { page } = await openPage({ answers: { updateSettings: refuse("ENOSPC") } });
  const toggle = page.getByLabel("Auto-advance finger/sector");
  await toggle.click();
  await page.locator("#errorDialog[open]").waitFor();
  // The click had switched it off. Once the error is open, the switch must show the stored value
  // again.
  expect(await toggle.isChecked()).toBe(true);
});
