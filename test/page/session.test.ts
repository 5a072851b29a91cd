/*
 * Checks how the microscope page opens, loads and closes a session folder, with scripted answers
 * for the requests it sends. Several tests hold an answer back through a promise and act while the
 * page is waiting, since that is when a photo or a deletion could reach the wrong session. They
 * then release the answer and check both the cards and the requests, because an action that is
 * ignored must leave no trace in either.
 */
import { afterAll, expect, it } from "vitest";
import type { CaptureRecord, SessionInfo } from "../../src/shared/contract/index.ts";
import { held } from "./cloud-page.ts";
import { capture, openMicroscopePage } from "./microscope-page.ts";
import { closeBrowser } from "./open-page.ts";

afterAll(closeBrowser);

const captures = [capture("old", "L2/A")];
const found = {
  sessionPath: "/found",
  capturesCount: 2,
  captures: [capture("a", "L2/A"), capture("b", "L2/A")],
};

it("shows Open Session Folder and Close Session only while there is a session", async () => {
  const { page, cards, asked } = await openMicroscopePage({
    captures,
    answers: { startNewSession: { sessionPath: "", capturesCount: 0, captures: [] } },
  });
  const buttons = ["Open Existing Session", "Open Session Folder", "Close Session"];
  const shown = async () => {
    const visible = await Promise.all(
      buttons.map((name) => page.getByRole("button", { name, exact: true }).isVisible()),
    );
    // Filtering keeps the order of `buttons`, so the results can be compared with slices of that
    // list.
    return buttons.filter((_, index) => visible[index]);
  };
  // With a session open, the first button is hidden and the other two are shown. After the close
  // it is the other way round.
  expect(await shown()).toEqual(buttons.slice(1));
  await page.locator("#closeSessionButton").click();
  await expect.poll(shown).toEqual(buttons.slice(0, 1));
  expect(await cards()).toEqual([]);
  expect(asked("showConfirmDialog")).toHaveLength(1);
});

it("shows an overlay while loading a folder, and a late progress event does not reopen it", async () => {
  // Does nothing until the page asks for the folder. The request then puts its own `resolve` here,
  // so `finish` may be called only after that.
  let finish = (_: SessionInfo) => {};
  const openExistingSessionFolder = () =>
    new Promise<SessionInfo>((resolve) => {
      finish = resolve;
    });
  const { page, emit, cards, read, asked } = await openMicroscopePage({
    answers: { openExistingSessionFolder },
  });
  const message = page.locator("#sessionLoadMessage");
  const news = { sessionPath: "/found", processed: 1, total: 2, loaded: 1, fileName: "a.jpeg" };
  await page.locator("#openExistingSessionButton").click();
  // The text before any progress event. It also shows that the request has begun, so `finish` is
  // set.
  await expect.poll(() => message.innerText()).toBe("Preparing images...");
  await emit("onSessionLoadProgress", { ...news, stage: "loading" });
  expect(await message.innerText()).toBe("Reading 1 of 2 pictures... a.jpeg");
  // The photo would be saved in the previous session's folder.
  await page.keyboard.press("F4");
  finish(found);
  await message.waitFor({ state: "hidden" });
  // Checked once the overlay is gone, so the key was dropped and not merely put off until the
  // folder had loaded.
  expect(asked("capturePhoto")).toEqual([]);
  await emit("onSessionLoadProgress", { ...news, stage: "completed" });
  expect(await message.isHidden()).toBe(true);
  // The folder lists a before b, and the cards show the newest first.
  expect(await cards()).toEqual(["b.jpeg", "a.jpeg"]);
  expect(await read()).toMatchObject({ status: "Loaded 2 pictures from the selected session folder." });
});

// Two ways to fail: the answer arrives but carries an `invalidReason`, or the request throws. In
// the first row the answer still lists two pictures, so the page has to go by the reason and not
// by the list.
it.each([
  [
    "holds no pictures",
    { ...found, invalidReason: "no-capture-images" as const },
    /^No compatible session pictures/,
  ],
  ["cannot be read", new Error("Permission denied"), /^Permission denied$/],
])("keeps the screen when the folder %s", async (_, answer, status) => {
  const openExistingSessionFolder = () => {
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const { page, read, asked, settled } = await openMicroscopePage({ answers: { openExistingSessionFolder } });
  await page.locator("#openExistingSessionButton").click();
  await expect.poll(read).toMatchObject({ status: expect.stringMatching(status) });
  // Gives a second dialog time to appear, so that the count of one below means something.
  await settled();
  expect(asked("showWarningDialog")).toHaveLength(1);
  await page.locator("#sessionLoadOverlay").waitFor({ state: "hidden" });
  expect(await page.locator("#openExistingSessionButton").isVisible()).toBe(true);
});

it("clears a failure to open the folder once the folder opens", async () => {
  const { page, answers } = await openMicroscopePage({
    captures,
    answers: { openSessionFolder: { ok: false } },
  });
  // The locator includes the text, so it waits for this failure and not for some other notice in
  // the same place.
  const notice = page.locator("#cameraNotice", { hasText: "Could not open folder" });
  await page.locator("#openCurrentSessionFolderButton").click();
  await notice.waitFor();
  // The page reads its answers at each request, so the second click succeeds.
  answers.openSessionFolder = { ok: true };
  await page.locator("#openCurrentSessionFolderButton").click();
  await notice.waitFor({ state: "hidden" });
});

it("waits for a pending photo before closing the session", async () => {
  let finish = (_: CaptureRecord) => {};
  const capturePhoto = () =>
    new Promise<CaptureRecord>((resolve) => {
      finish = resolve;
    });
  const startNewSession = { sessionPath: "", capturesCount: 0, captures: [] };
  const { page, asked, cards } = await openMicroscopePage({
    captures,
    answers: { capturePhoto, startNewSession },
  });
  await page.keyboard.press("F4");
  // The photo must be on its way before the close is clicked, or there would be nothing to wait
  // for.
  await expect.poll(() => asked("capturePhoto")).toHaveLength(1);
  await page.locator("#closeSessionButton").click();
  // A full second passes and the session is still not closed, so the close waits for the photo
  // itself.
  await page.clock.runFor(1000);
  expect(asked("startNewSession")).toEqual([]);
  finish(capture("late", "L2/A"));
  // The close goes on only as the clock moves, so each attempt adds 100 ms.
  await expect.poll(() => page.clock.runFor(100).then(() => asked("startNewSession"))).toHaveLength(1);
  // The late photo belongs to the session that was closed and leaves no card behind.
  await expect.poll(cards).toEqual([]);
  expect(await page.locator("#openExistingSessionButton").isVisible()).toBe(true);
});

it("ignores the pedal and deletions while the session closes", async () => {
  const closing = held<SessionInfo>();
  const { page, asked, cards } = await openMicroscopePage({
    captures,
    answers: { startNewSession: () => closing.response },
  });
  await page.locator("#closeSessionButton").click();
  // Once this request is out, the close has been confirmed and is waiting for its answer. The key
  // and the click below fall into that gap.
  await expect.poll(() => asked("startNewSession")).toHaveLength(1);
  await page.keyboard.press("F4");
  await page.locator(".capture-card-delete").click();
  closing.release({ sessionPath: "", capturesCount: 0, captures: [] });
  await expect.poll(cards).toEqual([]);
  expect(asked("capturePhoto")).toEqual([]);
  // The question before the session closes.
  expect(asked("showConfirmDialog")).toHaveLength(1);
});
