// Local mode through the whole program, from an empty home. The tests share that home and run in order.
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import JSZip from "jszip";
import { afterAll, expect, test } from "vitest";
import {
  apiUrlOf,
  createFirstAdmin,
  START_LOCAL,
  startCapillaroscopy,
  startLocalProgram,
  webApp,
} from "./local-program.ts";
import { ADMIN, apiPids, LOCAL_CONFIG, postgresPid, processesWith, signInToApi } from "./local-stack.ts";
import { type DialogAnswer, MAIN, type Program, type ProgramOptions } from "./program.ts";
import { SMALL_MICROSCOPE, selectPosition } from "./steps.ts";

/**
 * The number that means going on differs between the dialogs: 1 for a stale lock, but 0 for a
 * restore or an incomplete backup.
 */
const CONTINUE_WITH_STALE_LOCK = { button: 1 };
const CONFIRM_RESTORE = { button: 0 };
const CONFIRM_INCOMPLETE_BACKUP = { button: 0 };
const CANCEL_INCOMPLETE_BACKUP = { button: 1 };
/**
 * Matches a page that carries its HTML in its own data: URL, recognised by the id of its retry
 * button.
 */
const START_ERROR_PAGE = /^data:.*btn-retry/;

/**
 * The program is started without a locale, and must cope with the umlaut all the same. A shell would replace the
 * characters between "Müller" and "data".
 */
const home = mkdtempSync(join(tmpdir(), "vistrel-Müller `$0`-"));
/**
 * Adds double quotes, a variable reference and blanks to the special characters of the home, so a
 * path that went through a shell unquoted would come out changed.
 */
const storage = join(home, 'clinic "$HOME" data');
/**
 * Gets a database of its own in the kill test and later takes the place of the known folder, as a
 * database that does not belong there.
 */
const otherStorage = join(home, "other data");
const lock = join(storage, ".vistrel.lock");
/**
 * Ends up as the complete backup with Monday's two photos, taken before Tuesday exists. The
 * restore tests rely on that difference.
 */
const archive = join(home, "backups/monday.tar.gz");
const config = { localStorageDataDir: storage, localPostgresUser: "clinic", localPostgresDatabase: "nails" };

/**
 * Replaced at each start. A test that does not start the program itself continues with the one the
 * test before it left open.
 */
let program: Program;
afterAll(async () => {
  await program?.stop();
  // A restarted program is a different process from the one that `program` knows, so leftovers are
  // found by the home in their command line or environment. The removal retries because files may
  // still be changing while the killed processes go away.
  for (const pid of processesWith(home)) process.kill(pid, "SIGKILL");
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

const start = (...dialogs: DialogAnswer[]) => startWith({ dialogs });

/**
 * The options come last and replace whole entries: a `config` given here is not merged with the
 * default one, which is why callers spread `config` themselves.
 */
async function startWith(options: ProgramOptions) {
  // The old program must be gone first. While it holds the lock, a new one on the same folder
  // would quit.
  await program?.stop();
  const settings = { captureReviewSeconds: 0, autoAdvancePhotos: false };
  program = await startLocalProgram({
    home,
    config,
    settings,
    entry: START_LOCAL,
    // The browser does not recognise this time zone.
    env: { ...SMALL_MICROSCOPE, TZ: "" },
    ...options,
  });
}

const savedPhotos = () => program.page.locator(".capture-card.uploaded");

/**
 * Waits for the card whose zero-based index equals the old count: with one saved photo, `nth(1)`
 * is the second card. This holds as long as cards are added and none is removed meanwhile.
 */
async function savePhoto() {
  const before = await savedPhotos().count();
  await program.page.keyboard.press("F4");
  await savedPhotos().nth(before).waitFor();
}

/**
 * Counts what the API really delivers, through a client with its own sign-in, and not what the
 * page shows. The result has the form `{ Monday: 2, Tuesday: 2 }`.
 */
async function storedPhotoCounts() {
  const api = await signInToApi(await apiUrlOf(program.page));
  return Object.fromEntries(
    Object.entries(await api.photos()).map(([name, photos]) => [name, photos.length]),
  );
}

async function runDatabaseAction(action: "Backup" | "Restore", ...answers: DialogAnswer[]) {
  // The answers must be in place before the click that opens the dialogs, in the order of the
  // questions: first the file, then the confirmation.
  answers.forEach(program.answer);
  // The settings dialog stays open after an action, so a second action in a row must not click the
  // button behind it.
  if (!(await program.page.isVisible("#settingsDialog"))) await program.page.click("#openSettingsButton");
  await program.page.click(`#localDatabase${action}Button`);
}

async function endProgramBy(action: () => Promise<void>) {
  // The program can end before the click has its response.
  action().catch(() => {});
  // As errors of the action are ignored, a click that failed shows up here, as a program that does
  // not end.
  expect(await program.ended).toBe(0);
}

/** Resolves to the API's URL in the program that the action has started anew. */
async function restartedBy(action: () => Promise<void>): Promise<string> {
  // Splitting gives one piece more than there are starts, which does not matter for the
  // comparison: 2 pieces after one start, 3 after the restart. The count must be taken before the
  // action.
  const starts = () => program.log().split("Boot: ready").length;
  const before = starts();
  await endProgramBy(action);
  await expect.poll(starts).toBe(before + 1);
  // The log also holds the line of the program that has ended, so the last match is the one that
  // counts.
  return [...program.log().matchAll(/config loaded \{"apiURL":"(.*?)"/g)].at(-1)![1]!;
}

/** Ends the program that `restartedBy` has left running. */
async function quitRestartedProgram(apiBaseUrl: string, folder = storage) {
  // `program` stands for the process that has already ended, so the pid comes from the lock file
  // of the folder that the new process uses.
  process.kill(JSON.parse(readFileSync(join(folder, ".vistrel.lock"), "utf8")).pid, "SIGTERM");
  await expect.poll(() => [...processesWith(home), ...apiPids(apiBaseUrl)]).toEqual([]);
}

const databaseStatus = () => program.page.textContent("#localDatabaseStatus");

test("the first administrator takes photos, finds them in the web application and saves a report", async () => {
  await start();
  const { page } = program;
  const web = webApp(page);
  await createFirstAdmin(page);
  await startCapillaroscopy(page, "Monday");
  await selectPosition(page, "R4", "C");
  await savePhoto();
  await savePhoto();
  await page.click("#discardCaptureButton");
  await web.getByAltText("Right ring finger, Sector C").first().waitFor();

  const report = join(home, "report.docx");
  program.answer({ paths: [report] });
  await web.getByRole("button", { name: "Save report (DOCX)" }).click();
  const readReport = async () => JSZip.loadAsync(readFileSync(report));
  // Reading fails while the file is absent or half written, because a zip archive has its
  // directory at the end. The poll repeats until the archive can be opened.
  await expect.poll(readReport).toBeDefined();
  const text = await (await readReport()).file("word/document.xml")!.async("text");
  expect(text).toContain(ADMIN.name);
  // One drawing for each of the two photos saved above.
  expect(text.match(/<w:drawing>/g)).toHaveLength(2);

  // The capture screen loads the stored photos directly from the local API.
  await web.getByRole("button", { name: "Add photos" }).click();
  await selectPosition(page, "R4", "C");
  const thumbnail = page.locator('.capture-card img[src^="http://127.0.0.1"]').first();
  // The natural width stays 0 until the image has loaded, so this proves that the API delivered
  // the file, not just that the element exists.
  await expect.poll(() => thumbnail.evaluate((image) => Reflect.get(image, "naturalWidth"))).toBe(640);
});

test("the sign-in dialog refuses a wrong password, and a sign-in that outlasts Escape still counts", async () => {
  const { page } = program;
  await page.click("#logoutButton");
  await webApp(page).getByLabel("Email").waitFor();
  // The dialog belongs to the capture screen, which needs it when a sign-in has expired.
  await page.locator("#loginButton").dispatchEvent("click");
  await page.fill("#localLoginEmail", ADMIN.email);
  await page.fill("#localLoginPassword", "wrong");
  await page.keyboard.press("Enter");
  await expect.poll(() => page.textContent("#localLoginStatus")).toBe("Incorrect email or password.");

  const [api] = apiPids(await apiUrlOf(page));
  // A stopped process keeps its port open but does not answer. The sign-in therefore stays pending
  // while Escape closes the dialog, and is answered after SIGCONT.
  process.kill(api!, "SIGSTOP");
  // Typed without touching the field: the dialog must have kept the focus there and let the new
  // text replace "wrong", or this sign-in would fail too.
  await page.keyboard.type(ADMIN.password);
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  await page.waitForSelector("#localLoginDialog", { state: "hidden" });
  process.kill(api!, "SIGCONT");
  await webApp(page).getByRole("button", { name: "Sign out" }).waitFor();
  await expect.poll(() => page.textContent("#authUser")).toBe(ADMIN.email);
});

test("a second copy on the same folder quits and leaves the first alone", async () => {
  const [lockBefore, serverBefore] = [readFileSync(lock, "utf8"), postgresPid(storage)];
  const otherHome = join(home, "other");
  mkdirSync(join(otherHome, ".vistrel"), { recursive: true });
  // The second copy has its own home and settings but the same storage folder, so the folder is
  // what the two compete for.
  writeFileSync(join(otherHome, ".vistrel/config.json"), JSON.stringify({ ...LOCAL_CONFIG, ...config }));
  const second = spawn(process.execPath, [MAIN], { env: { ...program.env, HOME: otherHome } });
  let output = "";
  second.stdout.on("data", (chunk) => {
    output += chunk;
  });
  // An exit code of 0 and no signal: the copy quit by itself.
  expect(await once(second, "exit")).toEqual([0, null]);
  expect(output).toContain("Database lock held by another instance");
  // The same lock content and the same server pid show that the first copy's database was neither
  // taken over nor restarted.
  expect([readFileSync(lock, "utf8"), postgresPid(storage)]).toEqual([lockBefore, serverBefore]);
});

test("a backup is written, also without a missing photo, and a truncated copy of it is refused", async () => {
  const photo = readdirSync(storage, { recursive: true, encoding: "utf8" }).find((path) =>
    path.endsWith(".jpg"),
  )!;
  // Moved out of the storage folder, the photo is still known to the database but has no file
  // there.
  renameSync(join(storage, photo), join(home, "moved.jpg"));
  await runDatabaseAction("Backup", { paths: [archive] }, CANCEL_INCOMPLETE_BACKUP);
  await expect.poll(databaseStatus).toBe("Cancelled.");
  expect(existsSync(archive)).toBe(false);
  await runDatabaseAction("Backup", { paths: [archive] }, CONFIRM_INCOMPLETE_BACKUP);
  await expect.poll(databaseStatus).toBe(`Backup completed, but photos are missing from it (1): ${archive}`);

  // With the photo back in place, this backup replaces the incomplete one at the same path, and
  // later tests restore it.
  renameSync(join(home, "moved.jpg"), join(storage, photo));
  await runDatabaseAction("Backup", { paths: [archive] });
  await expect.poll(databaseStatus).toBe(`Backup completed: ${archive}`);
  const truncated = join(home, "truncated.tar.gz");
  // Drops the last 100 bytes, as a copy that was broken off would.
  writeFileSync(truncated, readFileSync(archive).subarray(0, -100));
  await runDatabaseAction("Restore", { paths: [truncated] }, CONFIRM_RESTORE);
  await expect
    .poll(databaseStatus)
    .toContain("The backup file is damaged or incomplete. Nothing was changed.");
  // The next test continues with this program and needs the capture screen without the dialog.
  await program.page.click("#settingCancelButton");
});

test("no photo is lost when all is killed and the next start uses another storage folder", async () => {
  const { page } = program;
  await startCapillaroscopy(page, "Tuesday");
  expect(await page.textContent("#positionStamp b")).toBe("L2/A");
  await savePhoto();
  // The API never answers for the second photo.
  const [api] = apiPids(await apiUrlOf(page));
  // The stopped API leaves the second photo in the state "uploading", so that the kill hits it
  // before it is confirmed as stored.
  process.kill(api!, "SIGSTOP");
  await page.keyboard.press("F4");
  await page.waitForSelector(".capture-card.uploading");
  process.kill(postgresPid(storage), "SIGKILL");
  await page.getByRole("heading", { name: "Local services stopped unexpectedly" }).waitFor();
  // SIGKILL also ends a stopped process, which would otherwise stay behind and keep its port.
  process.kill(api!, "SIGKILL");
  program.process.kill("SIGKILL");

  await startWith({ config: { ...config, localStorageDataDir: otherStorage } });
  await createFirstAdmin(program.page);
  // The pending photo belongs to the database in the first folder. Here it is only reported as
  // waiting and must not be stored among the wrong records.
  await expect.poll(program.log).toContain('not stored yet {"waitingElsewhere":1}');

  // The killed program could not remove its lock, so the next start on this folder asks about it.
  await start(CONTINUE_WITH_STALE_LOCK);
  const { email, password } = ADMIN;
  await program.page.evaluate((account) => OrbelleDesktopAPI.login(account), { email, password });
  // Tuesday's second photo is the one that was interrupted. It is stored some time after the
  // sign-in, hence the poll.
  await expect.poll(storedPhotoCounts).toEqual({ Monday: 2, Tuesday: 2 });
});

test("a kill during a restore leaves the old state or the new one", async () => {
  await runDatabaseAction("Restore", { paths: [archive] }, CONFIRM_RESTORE);
  // The staging folder marks a restore that is under way. It may exist only briefly, so the poll
  // looks every 5 ms.
  await expect.poll(() => existsSync(join(storage, "restore-staging")), { interval: 5 }).toBe(true);
  program.process.kill("SIGKILL");

  await start(CONTINUE_WITH_STALE_LOCK);
  // Either the records from before the restore or those of the backup, but no mixture and no empty
  // database.
  expect([{ Monday: 2, Tuesday: 2 }, { Monday: 2 }]).toContainEqual(await storedPhotoCounts());
});

test("a restore brings the backup back and restarts, and quitting leaves no process", async () => {
  const apiBaseUrl = await restartedBy(() =>
    runDatabaseAction("Restore", { paths: [archive] }, CONFIRM_RESTORE),
  );
  // Tuesday is newer than the backup, so it must be gone, whichever state the test before has
  // left.
  expect(await (await signInToApi(apiBaseUrl)).photos()).toEqual({
    Monday: [expect.anything(), expect.anything()],
  });

  await quitRestartedProgram(apiBaseUrl);
  expect(existsSync(lock)).toBe(false);
});

test("from an empty new storage folder, the user returns to the records", async () => {
  const chosen = join(home, "new folder");
  const configFile = join(home, ".vistrel/config.json");
  const readConfig = () => JSON.parse(readFileSync(configFile, "utf8"));
  const chooseFolder = async () => {
    program.answer({ paths: [chosen] });
    await program.page.click("#openSettingsButton");
    await program.page.click("#localDatabaseChangeFolderButton");
    await expect.poll(databaseStatus).toContain(`Your existing records stay in ${storage}`);
  };
  await start();
  await chooseFolder();
  await program.page.click("#settingCancelButton");
  // Choosing a folder has no effect on the stored configuration until the settings are saved.
  expect(readConfig().localStorageDataDir).toBe(storage);
  await chooseFolder();
  await quitRestartedProgram(await restartedBy(() => program.page.click("#settingSaveButton")), chosen);

  // Cancel quits the program, and the next start offers the way back again.
  for (const button of ["Cancel", "Return"]) {
    // Passes on the configuration that the program has saved. The default `config` would bring the
    // old folder back and the dialog would not appear.
    await startWith({ config: readConfig() });
    const { page } = program;
    await page.waitForSelector("#localFirstSetupDialog", { state: "visible" });
    expect(await page.textContent("#localFirstSetupPreviousFolder")).toBe(storage);
    // Only the first round ends the program. The second leaves the dialog open for the click after
    // the loop.
    if (button === "Cancel") await endProgramBy(() => page.click("#localFirstSetupCancelButton"));
  }
  const apiBaseUrl = await restartedBy(() => program.page.click("#localFirstSetupReturnButton"));
  expect(Object.keys(await (await signInToApi(apiBaseUrl)).photos())).toContain("Monday");
  await quitRestartedProgram(apiBaseUrl);
});

test("another database in the place of the known one is not opened", async () => {
  // The known path now leads to the other test database, while the real one waits under a
  // different name.
  const unplugged = `${storage} on an unplugged drive`;
  renameSync(storage, unplugged);
  renameSync(otherStorage, storage);
  await startWith({ pageUrl: START_ERROR_PAGE });
  await program.page.getByText(`${storage} contains a different database than before.`).waitFor();

  // Swapped back in this order, because the path must be free before the real folder can return to
  // it.
  renameSync(storage, otherStorage);
  renameSync(unplugged, storage);
  const apiBaseUrl = await restartedBy(() => program.page.click("#btn-retry"));
  expect(Object.keys(await (await signInToApi(apiBaseUrl)).photos())).toEqual(["Monday"]);
  await quitRestartedProgram(apiBaseUrl);
});

test("a storage folder without its database is left alone until the user chooses it again", async () => {
  renameSync(storage, `${storage} on an unplugged drive`);
  const settingsFile = join(program.userData, "settings.json");
  const settings = JSON.parse(readFileSync(settingsFile, "utf8"));
  // Changes the language as well, so the message below is expected in German.
  writeFileSync(settingsFile, JSON.stringify({ ...settings, language: "de" }));

  await startWith({ pageUrl: START_ERROR_PAGE });
  await program.page.getByText(`Die Datenbank wurde in ${storage} nicht gefunden.`).waitFor();
  // The failed start must not create the folder, or a new empty database would take the place of
  // the missing records.
  expect(existsSync(storage)).toBe(false);

  program.answer({ paths: [storage] });
  // Choosing the same path again is the user's consent to a new database there. The program
  // started by this click is left to `afterAll`.
  const apiBaseUrl = await restartedBy(() => program.page.click("#btn-db-folder"));
  const setup = await fetch(new URL("auth/local/setup", apiBaseUrl));
  // Setup is required again because the new database has no user yet.
  expect(await setup.json()).toEqual({ setupRequired: true });
});
