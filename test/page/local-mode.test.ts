import type { Page } from "playwright-core";
import { afterAll, expect, test } from "vitest";
import { type Answers, bootstrap, closeBrowser, type OpenPage, openPage, settings } from "./open-page.ts";

afterAll(closeBrowser);

const signedOut = { ...bootstrap.auth, useLocalLogin: true };
const signedIn = { ...signedOut, authenticated: true, user: { name: "Ada", email: "ada@clinic.example" } };

const openLocalPage = (answers: Answers) =>
  openPage({
    // Too low for the whole settings dialog.
    height: 700,
    answers: {
      bootstrap: {
        ...bootstrap,
        auth: signedOut,
        localRuntime: { enabled: true, storageDataDir: "/data/old" },
      },
      getLocalSetupStatus: { setupRequired: false },
      ...answers,
    },
  });

const payloadsOf = ({ calls }: OpenPage, member: string) =>
  calls.filter((call) => call.member === member).map((call) => call.payload);

async function submitFirstSetup(
  { page }: OpenPage,
  password: string,
  confirmation: string,
  email = "ada@clinic.example",
) {
  await page.fill("#localFirstSetupName", " Ada ");
  await page.fill("#localFirstSetupEmail", email);
  await page.fill("#localFirstSetupPassword", password);
  await page.fill("#localFirstSetupPasswordConfirm", confirmation);
  await page.keyboard.press("Enter");
}

test("the first administrator is created only from complete, matching fields", async () => {
  const opened = await openLocalPage({
    getLocalSetupStatus: { setupRequired: true },
    createFirstLocalUser: signedIn,
  });
  const status = () => opened.page.textContent("#localFirstSetupStatus");
  await submitFirstSetup(opened, "", "");
  expect(await status()).toBe("Both fields are required");
  await submitFirstSetup(opened, "secret", "secret ");
  expect(await status()).toBe("Passwords do not match");
  await submitFirstSetup(opened, " secret ", " secret ");
  await opened.page.waitForSelector("#localFirstSetupDialog", { state: "hidden" });
  await expect.poll(() => opened.page.inputValue("#localFirstSetupPassword")).toBe("");
  expect(payloadsOf(opened, "createFirstLocalUser")).toEqual([
    { name: "Ada", email: "ada@clinic.example", password: " secret " },
  ]);
  expect(payloadsOf(opened, "quitApp")).toEqual([]);
});

test("a wrong e-mail address is reported below its field, in the program's language", async () => {
  const opened = await openLocalPage({ getLocalSetupStatus: { setupRequired: true } });
  const italian = { settings: { ...settings, language: "it" }, source: "settings:update" } as const;
  await opened.emit("onSettingsChanged", italian);
  await submitFirstSetup(opened, "secret", "secret", "ada");
  const problem = opened.page.locator("#localFirstSetupEmail + *");
  expect(await problem.textContent()).toBe("Inserire un indirizzo e-mail valido.");
  expect(payloadsOf(opened, "createFirstLocalUser")).toEqual([]);
});

test("a refused setup stays open, and closing the dialog quits", async () => {
  const opened = await openLocalPage({
    getLocalSetupStatus: { setupRequired: true },
    createFirstLocalUser: () => {
      throw Object.assign(new Error("HTTP 409"), { code: "LOCAL_SETUP_ALREADY_COMPLETE" });
    },
  });
  await submitFirstSetup(opened, "secret", "secret");
  await expect
    .poll(() => opened.page.textContent("#localFirstSetupStatus"))
    .toBe("Local setup is already complete. Please sign in.");
  expect(await opened.page.inputValue("#localFirstSetupPasswordConfirm")).toBe("");
  await opened.page.keyboard.press("Escape");
  await expect.poll(() => payloadsOf(opened, "quitApp")).toHaveLength(1);
});

const IS_STATUS_IN_VIEW = `(() => {
  const { x, y, width, height } = localDatabaseStatus.getBoundingClientRect();
  return document.elementFromPoint(x + width / 2, y + height / 2) === localDatabaseStatus;
})()`;

const outcomesIn = (page: Page) => async (button: string, text: string) => {
  const control = page.locator(`#localDatabase${button}Button`);
  // The lowest position at which the button is visible, but not the status below it.
  await control.evaluate((element) => element.scrollIntoView({ block: "end" }));
  await control.click();
  await expect.poll(() => page.textContent("#localDatabaseStatus")).toBe(text);
  // Polled, because the previous outcome can have the same text.
  await expect.poll(() => page.evaluate(IS_STATUS_IN_VIEW)).toBe(true);
};

test("the database section reports each outcome, and only a completed restore restarts", async () => {
  const opened = await openLocalPage({
    backupLocalDatabase: { ok: true, filePath: "/backups/a.tar.gz" },
    restoreLocalDatabase: { ok: false },
  });
  const { page, answers } = opened;
  const outcomeOf = outcomesIn(page);
  await page.click("#openSettingsButton");
  expect(await page.textContent("#localDatabaseFolderPath")).toBe("/data/old");
  await outcomeOf("Backup", "Backup completed: /backups/a.tar.gz");
  await outcomeOf("Restore", "Cancelled.");
  answers.restoreLocalDatabase = () => Promise.reject(new Error("Damaged"));
  await outcomeOf("Restore", "Local database operation failed: Damaged");
  expect(payloadsOf(opened, "restartApp")).toEqual([]);
  answers.restoreLocalDatabase = { ok: true };
  await outcomeOf("Restore", "Restore completed. App will now restart.");
  await expect.poll(() => payloadsOf(opened, "restartApp")).toHaveLength(1);
});

const CHOSEN =
  "When you save the settings, the program restarts with this folder. Your existing records stay in /data/old.";

test("a chosen storage folder applies only after Save", async () => {
  const newFolder = { ok: true, dataDir: "/data/new", restartRequired: true };
  const opened = await openLocalPage({ chooseLocalDatabaseDataDir: newFolder });
  const { page, answers } = opened;
  const chooseFolder = () => outcomesIn(page)("ChangeFolder", CHOSEN);
  const canRestore = () => page.isEnabled("#localDatabaseRestoreButton");
  await page.click("#openSettingsButton");
  await chooseFolder();
  expect(await page.textContent("#localDatabaseFolderPath")).toBe("/data/new");
  answers.chooseLocalDatabaseDataDir = { ok: false };
  await chooseFolder();
  answers.chooseLocalDatabaseDataDir = newFolder;
  // The archive would replace the records in the folder in use.
  expect(await canRestore()).toBe(false);
  await page.click("#settingCancelButton");

  await page.click("#openSettingsButton");
  expect(await page.textContent("#localDatabaseStatus")).toBe("");
  expect(await page.textContent("#localDatabaseFolderPath")).toBe("/data/old");
  await chooseFolder();
  answers.chooseLocalDatabaseDataDir = { ok: true, dataDir: "/data/old", restartRequired: false };
  await outcomesIn(page)("ChangeFolder", "Storage folder is already set to: /data/old");
  expect(await canRestore()).toBe(true);
  await page.click("#settingSaveButton");
  await page.waitForSelector("#settingsDialog", { state: "hidden" });
  expect(payloadsOf(opened, "saveLocalConfig")).toEqual([]);

  await page.click("#openSettingsButton");
  answers.chooseLocalDatabaseDataDir = newFolder;
  await chooseFolder();
  await page.click("#settingSaveButton");
  await expect
    .poll(() => payloadsOf(opened, "saveLocalConfig"))
    .toEqual([{ localStorageDataDir: "/data/new" }]);
});
