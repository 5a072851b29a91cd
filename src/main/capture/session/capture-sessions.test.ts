/*
 * Runs session handling and measurement saving against real files below the root of a fake camera,
 * which records progress events, dialogs and settings. A test usually fills the session folder,
 * opens it through the stubbed folder dialog and compares the resulting list. The stubs read the
 * shared folder and recording variables when they are called, so a test can redirect them midway.
 * Several tests start loading, saving and removing at the same time to fix which change wins.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { basename, dirname, join } from "node:path";
import { encodeJpegFromBgra, imageCodec } from "@quillon/framekit";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeCamera, fakeCamera } from "../../../../test/fake-camera.ts";
import type { CaptureMetadata, CaptureRecord } from "../../../shared/contract/index.ts";
import { ensureCaptureUuid } from "../../foundation/capture-uuid.ts";
import { CaptureService } from "../capture-service.ts";
import { injectExifIntoJpeg, readExifCaptureMetadata } from "../metadata/exif-utils.ts";
import { SaveFailureNotices } from "../save-failures/save-failure-notices.ts";
import { appendScientificVideoMetadata } from "../video/scientific-video-metadata.ts";
import { CaptureMeasurements } from "./capture-measurements.ts";
import { CaptureSessions } from "./capture-sessions.ts";

let camera: FakeCamera;
let sessions: CaptureSessions;
let measurements: CaptureMeasurements;
let folder: string;
let recording: string;

beforeEach(() => {
  camera = fakeCamera();
  camera.app.dialogs.openFolder = async () => folder;
  // An empty path matches no file, so nothing counts as being recorded until a test sets this.
  recording = "";
  sessions = new CaptureSessions(camera, { isRecordingInto: (path) => path === recording, end() {} });
  measurements = new CaptureMeasurements(camera, sessions, new SaveFailureNotices(camera));
  folder = join(camera.root, "old-session");
  fs.mkdirSync(folder);
});
afterEach(() => {
  vi.restoreAllMocks();
  // Must follow the restore: it copies the current functions of the built-in modules into their
  // named ES exports, which would otherwise keep a mock.
  syncBuiltinESMExports();
  camera.remove();
});

/**
 * Encoded once for the whole module. Its width of 40 pixels is the number at the end of the
 * expected list lines.
 */
const plainJpeg = await encodeJpegFromBgra(imageCodec, new Uint8Array(40 * 24 * 4).fill(90), 40, 24, 98);

/**
 * Writes a file into the session folder. Without metadata the bytes stay as given, so a plain
 * photo's finger and sector can only come from its name.
 */
function put(name: string, metadata?: Partial<CaptureMetadata>, bytes: Uint8Array = plainJpeg): string {
  const path = join(folder, name);
  const timestamp = "2026-07-22T12:00:00.000Z";
  const described =
    metadata && injectExifIntoJpeg(bytes, { timestamp, finger: "", fingerSector: "", ...metadata }, "1");
  fs.writeFileSync(path, described ?? bytes);
  return path;
}

/**
 * Gives one line per capture, such as "L2_A_10.jpeg L2 A 40". An unknown width joins as an empty
 * string, so that line ends in a blank.
 */
const listed = () =>
  sessions
    .sessionInfo()
    .captures.map(({ fileName, metadata: { finger, fingerSector, dimension } }) =>
      [fileName, finger, fingerSector, dimension?.width].join(" "),
    );

test("the log names no session folder", async () => {
  const lines: string[] = [];
  for (const level of ["log", "warn", "error"] as const)
    vi.spyOn(console, level).mockImplementation((line) => lines.push(line));
  put("L2_A_1.jpeg");
  await sessions.openExistingSessionFolder();
  await sessions.removeCapture({ path: join(folder, "L2_A_1.jpeg") });
  // The only photo is gone by now, so this call takes the branch that warns about a folder without
  // pictures.
  await sessions.openExistingSessionFolder();
  sessions.startNewSession();
  const created = sessions.ensureFolder(sessions.current, "Created session folder");
  const text = lines.join("\n");
  // Shows that a path was logged and masked. Without this, the next check would also pass if
  // nothing had been logged at all.
  expect(text).toContain("<session>");
  expect(text).not.toMatch(new RegExp(`${basename(folder)}|${basename(created)}`));
});

test("a folder's captures are loaded in natural sort order", async () => {
  put("L2_A_10.jpeg");
  put("l2_a_9.JPG");
  // The embedded sector B wins over the A in the file name.
  put("L2_A_11.jpeg", { finger: "L2", fingerSector: "B", wholeWidthMillimeters: 4.25 });
  // X is not accepted as a sector, so the list shows NONE while the finger is still taken from the
  // name.
  put("L2_X_12.jpeg");
  put("notes.jpeg", { finger: "R3", fingerSector: "NONE" });
  // Neither the name nor any metadata gives a finger, so this photo counts as a candidate but is
  // not loaded.
  put("IMG_0001.jpg");
  // Lacks its last 200 bytes and is left out of the list, although its name gives a finger.
  put("L3_cut.jpeg", undefined, plainJpeg.subarray(0, plainJpeg.length - 200));
  // Three bytes are no readable PNG, yet the file is listed by its name, just without a width.
  put("L4_A_1.png", undefined, new Uint8Array(3));
  put("readme.txt");
  // A minimal MP4 of one empty "free" box, eight bytes long, to which the metadata is appended
  // below.
  const video = put("clip.mp4", undefined, Buffer.from("\0\0\0\x08free", "latin1"));
  put("clip.recording.mp4", undefined, new Uint8Array(9));
  put("clip_2.R4_C.recording.mp4", undefined, new Uint8Array(9));
  appendScientificVideoMetadata(video, {
    startedAtUtc: "2026-07-22T10:00:00.000Z",
    anatomy: { finger: "r5", sector: "D" },
    video: { width: 1920, height: 1080 },
    calibration: { wholeWidthMillimeters: 2.5, magnification: "200" },
  });
  const info = await sessions.openExistingSessionFolder();

  // Case is ignored and digits compare as numbers, so l2_a_9 comes before L2_A_10.
  expect(listed()).toEqual([
    "clip_2.R4_C.recording.mp4 R4 C ",
    "clip.mp4 R5 D 1920",
    "clip.recording.mp4 NONE NONE ",
    "l2_a_9.JPG L2 A 40",
    "L2_A_10.jpeg L2 A 40",
    "L2_A_11.jpeg L2 B 40",
    "L2_X_12.jpeg L2 NONE 40",
    "L4_A_1.png L4 A ",
    "notes.jpeg R3 NONE 40",
  ]);
  // Twelve files were written. The text file is no candidate, and two of the remaining eleven are
  // not loaded, which leaves nine.
  expect(info).toMatchObject({ sessionPath: folder, capturesCount: 9 });
  // Index 1 is clip.mp4. Its magnification was given as the text "200" and comes back as null.
  expect(info.captures[1]!.metadata).toMatchObject({
    timestamp: "2026-07-22T10:00:00.000Z",
    wholeWidthMillimeters: 2.5,
    magnification: null,
  });
  expect(info.captures[5]!.metadata.wholeWidthMillimeters).toBe(4.25);
  expect(camera.settings.lastSessionFolderPath).toBe(folder);

  const progress = camera.events.map(([, payload]) => payload as { stage: string; processed: number });
  expect(progress.map(({ stage, processed }) => `${stage} ${processed}`)).toEqual([
    "started 0",
    ...Array.from({ length: 11 }, (_, i) => `loading ${i + 1}`),
    "completed 11",
  ]);
  expect(progress.at(-1)).toMatchObject({ total: 11, loaded: 9, fileName: null });
});

test("a copy of a photo gets an upload key of its own, which stays the same", async () => {
  const captureUuid = "12345678-1234-1234-1234-123456789abc";
  // All three files carry the same key, as copies made in a file manager would.
  for (const name of ["L2_A_1.jpeg", "L2_A_1 (edited).jpeg", "L2_A_1 - Copy.jpeg"])
    put(name, { finger: "L2", captureUuid });
  await sessions.openExistingSessionFolder();
  const keys = () => sessions.current.captures.map((photo) => ensureCaptureUuid(photo).metadata.captureUuid);
  const first = keys();
  // One of the three keeps the original key, and the others must each get a different one.
  expect(first).toContain(captureUuid);
  expect(new Set(first).size).toBe(3);
  // Asking again for the same records must not create new keys, or a repeated upload would run
  // under another key.
  expect(keys()).toEqual(first);
});

test("a JPEG with a stray byte in its header is loaded with its size", async () => {
  // The bytes ff c0 start the baseline frame header, which holds the image size. A zero byte is
  // put in front of it, so the marker no longer follows directly on the previous segment.
  const frameHeader = Buffer.from(plainJpeg).indexOf("ffc0", "hex");
  const parts = [plainJpeg.subarray(0, frameHeader), Buffer.of(0), plainJpeg.subarray(frameHeader)];
  put("L2_A_1.jpeg", undefined, Buffer.concat(parts));
  await sessions.openExistingSessionFolder();
  expect(listed()).toEqual(["L2_A_1.jpeg L2 A 40"]);
});

test("a folder without captures, or none at all, leaves the session as it was", async () => {
  put("L2_A_1.jpeg");
  await sessions.openExistingSessionFolder();
  const before = sessions.sessionInfo();
  folder = join(camera.root, "empty");
  fs.mkdirSync(folder);
  // The result repeats the old session and adds only the reason, so the caller still has a valid
  // list.
  expect(await sessions.openExistingSessionFolder()).toEqual({
    ...before,
    invalidReason: "no-capture-images",
  });
  folder = join(camera.root, "gone");
  await expect(sessions.openExistingSessionFolder()).rejects.toMatchObject({ code: "ENOENT" });
  camera.app.dialogs.openFolder = async () => null;
  expect(await sessions.openExistingSessionFolder()).toEqual({ ...before, cancelled: true });
  // Neither the empty, the missing nor the cancelled folder may replace the remembered one.
  expect(camera.settings.lastSessionFolderPath).toBe(before.sessionPath);
});

test("a running recording is neither listed nor removed", async () => {
  put("L2_A_1.jpeg");
  const take = put("Orbelle_Video.recording.mp4");
  // The take is not marked as running yet, so it is loaded and the removal below finds a record to
  // refuse.
  await sessions.openExistingSessionFolder();
  recording = take;
  await expect(sessions.removeCapture({ path: take })).rejects.toThrow("still being recorded");
  expect(fs.existsSync(take)).toBe(true);
  // Reading the folder again skips the running file, so its earlier record disappears from the
  // list too.
  await sessions.openExistingSessionFolder();
  expect(listed()).toEqual(["L2_A_1.jpeg L2 A 40"]);
});

test("a photo taken while its folder is read again stays in the list", async () => {
  put("L2_A_1.jpeg");
  await sessions.openExistingSessionFolder();
  // No such file is written to the disk, so only the merge with the current list can preserve this
  // record.
  const late = { ...sessions.current.captures[0]!, path: join(folder, "late.jpeg"), fileName: "late.jpeg" };
  camera.send = (_channel, progress) => {
    // The "started" report comes after the load has noted which captures were listed before, so
    // this one counts as new.
    if ("stage" in progress! && progress.stage === "started") sessions.current.captures.push(late);
  };
  await sessions.openExistingSessionFolder();
  expect(sessions.sessionInfo().captures.map(({ fileName }) => fileName)).toEqual([
    "L2_A_1.jpeg",
    "late.jpeg",
  ]);
});

test("what is measured or removed while its folder is read again stays so", async () => {
  const [first, second, last] = ["L2_A_1.jpeg", "L2_A_2.jpeg", "L2_A_3.jpeg"].map((name) => put(name));
  await sessions.openExistingSessionFolder();
  // Taken before the spy is installed, so that the mock can still call the real function.
  const { stat } = fs.promises;
  const changed = new Promise<unknown>((resolve) => {
    camera.send = (_channel, progress) => {
      // Starts the save and the removal once, at the second progress report, while the third file
      // is still held back.
      if (!("processed" in progress!) || progress.processed !== 2) return;
      const measured = measurements.saveCaptureMeasurements({ path: first, measurements: [line] });
      resolve(Promise.all([measured, sessions.removeCapture({ path: second })]));
    };
  });
  vi.spyOn(fs.promises, "stat").mockImplementation((async (path: string) => {
    // Holds the load open until both changes are done, which makes the overlap certain instead of
    // a matter of timing.
    if (path === last) await changed;
    return stat(path);
  }) as typeof stat);
  // Carries the mock into the named ES exports, so that modules which import stat by name use it
  // as well.
  syncBuiltinESMExports();
  const { captures } = await sessions.openExistingSessionFolder();
  // The removed photo stays away although the load may have read it. The measured one replaces its
  // older copy and moves to the end, since changed records are appended after those read.
  expect(captures.map(({ path, metadata }) => [path, metadata.measurements])).toEqual([
    [last, []],
    [first, [line]],
  ]);
});

test("removing deletes the file that was meant, once", async () => {
  const [first, second] = [put("L2_A_1.jpeg"), put("L2_A_2.jpeg")];
  await sessions.openExistingSessionFolder();
  const [one, two] = sessions.sessionInfo().captures;
  // Both requests mean the same file. They are queued, so the second finds no record any more and
  // reports false instead of failing.
  const both = await Promise.all([
    sessions.removeCapture({ id: one!.id }),
    sessions.removeCapture({ path: first }),
  ]);
  expect(both.map(({ removed }) => removed)).toEqual([true, false]);
  expect(sessions.sessionInfo().captures).toEqual([two]);
  expect(fs.existsSync(first)).toBe(false);
  // The file is already gone here, but removal still succeeds and takes the record out of the
  // list.
  fs.rmSync(second);
  // Blanks around the id are ignored, whereas an id of blanks alone counts as missing.
  expect(await sessions.removeCapture({ id: ` ${two!.id} ` })).toEqual({
    removed: true,
    captureId: two!.id,
    capturesCount: 0,
    sessionPath: folder,
  });
  await expect(sessions.removeCapture({ id: " " })).rejects.toThrow("Capture id or path is required");
});

test("a file that cannot be deleted stays in the list; a temporary file's folder is removed too", async () => {
  const path = join(camera.root, "temporary", "Capture_1", "L2.jpeg");
  // Creates a directory at the photo's own path. It cannot be deleted as a file, which makes the
  // removal fail.
  fs.mkdirSync(path, { recursive: true });
  const capture = { id: "1", path, fileName: "L2.jpeg", storageMode: "temporary" } as CaptureRecord;
  sessions.current.captures.push(capture);
  await expect(sessions.removeCapture({ id: "1" })).rejects.toThrow();
  expect(sessions.sessionInfo().capturesCount).toBe(1);
  // Replaces the directory with a real file, so that the second attempt succeeds and the enclosing
  // folder can go too.
  fs.rmdirSync(path);
  fs.writeFileSync(path, "");
  await sessions.removeCapture({ id: "1" });
  expect(fs.existsSync(dirname(path))).toBe(false);
});

/**
 * Tests further up use this constant as well, which works because their bodies run only after the
 * module has been evaluated.
 */
const line = { x1: 1, y1: 2, x2: 3, y2: 4, type: "width" };

test("measurements are stored in the photo and loaded with its folder", async () => {
  put("L2_A_1.jpeg", { finger: "L2", captureUuid: "12345678-1234-1234-1234-123456789abc" });
  await sessions.openExistingSessionFolder();
  const { id } = sessions.sessionInfo().captures[0]!;
  const saved = await measurements.saveCaptureMeasurements({ id, measurements: [line] });
  expect(sessions.sessionInfo().captures).toEqual([saved]);
  // Reading the folder again replaces the record from the file, so the next check covers what was
  // written into the photo.
  await sessions.openExistingSessionFolder();
  expect(sessions.sessionInfo().captures[0]!.metadata).toMatchObject({
    measurements: [line],
    captureUuid: "12345678-1234-1234-1234-123456789abc",
  });
  const path = join(folder, "L2_A_1.jpeg");
  // A line without x2 is invalid and dropped. The list that remains is empty, which removes the
  // stored measurements from the photo.
  await measurements.saveCaptureMeasurements({ path, measurements: [{ ...line, x2: undefined as never }] });
  expect(readExifCaptureMetadata(fs.readFileSync(path)).measurements).toBeUndefined();
  // With neither an id nor a path no record matches, so the change runs but finds no capture.
  await expect(measurements.saveCaptureMeasurements({ measurements: [] })).rejects.toThrow(
    "Capture not found",
  );
});

test("shutdown waits for measurements that are being saved", async () => {
  const path = put("L2_A_1.jpeg", { finger: "L2" });
  const captures = new CaptureService(camera);
  await captures.sessions.openExistingSessionFolder();
  const lists = [1, 2, 3].map((count) => Array<typeof line>(count).fill(line));
  // The saves are deliberately not awaited. Each is bound to the session that is current at this
  // moment, so the new session below does not cancel them.
  for (const list of lists) void captures.measurements.saveCaptureMeasurements({ path, measurements: list });
  captures.sessions.startNewSession();
  await captures.dispose();
  // Changes run in the order they were requested, so the last list, with three lines, is the one
  // left in the photo.
  expect(readExifCaptureMetadata(fs.readFileSync(path)).measurements).toEqual(lists.at(-1));
});

test("measurements of other files stay in the record", async () => {
  const path = put("L2_A_1.png");
  await sessions.openExistingSessionFolder();
  const saved = await measurements.saveCaptureMeasurements({ path, measurements: [line] });
  expect(saved.metadata.measurements).toEqual([line]);
  // The content is a JPEG under a .png name. The extension decides, so the file must keep its
  // exact bytes.
  expect(fs.readFileSync(path)).toEqual(Buffer.from(plainJpeg));
});

test("a photo that cannot be rewritten keeps its bytes and its old measurements, and the user is told", async () => {
  const path = put("L2_A_1.jpeg", { finger: "L2" });
  await sessions.openExistingSessionFolder();
  const before = fs.readFileSync(path);
  const listedBefore = sessions.sessionInfo();
  // Makes the rename fail with the code of a full disk, while the photo itself stays readable.
  vi.spyOn(fs.promises, "rename").mockRejectedValue(Object.assign(new Error("full"), { code: "ENOSPC" }));
  const message =
    "The measurement changes could not be written to the photo. Check that the file and its folder are available and writable, then try again.";
  await expect(measurements.saveCaptureMeasurements({ path, measurements: [line] })).rejects.toThrow(message);
  expect(fs.readFileSync(path)).toEqual(before);
  // A temporary file left over from the failed write would be listed here next to the photo.
  expect(fs.readdirSync(folder)).toEqual([basename(path)]);
  expect(sessions.sessionInfo()).toEqual(listedBefore);
  // There is exactly one dialog, and its message is the same as that of the thrown error.
  expect(camera.boxes).toEqual([
    expect.objectContaining({ message, detail: `The original photo remains unchanged.\n\nPhoto: ${path}` }),
  ]);
});

test("measurements that do not fit into the photo are refused with that reason", async () => {
  const path = put("L2_A_1.jpeg", {});
  await sessions.openExistingSessionFolder();
  // Metadata in a JPEG segment is limited to just under 64 KiB, which 2000 lines of this kind
  // exceed.
  const tooMany = Array.from({ length: 2000 }, () => ({ ...line, x1: 1000.25, y1: 1000.25 }));
  await expect(measurements.saveCaptureMeasurements({ path, measurements: tooMany })).rejects.toThrow(
    "The photo has no room for this many measurements.",
  );
});

test("a photo that is removed does not come back with the measurements still being written", async () => {
  const path = put("L2_A_1.jpeg", { finger: "L2" });
  await sessions.openExistingSessionFolder();
  // Not awaited, so the removal is requested while the write is pending and has to queue behind
  // it. Run side by side, the write could put the file back after its deletion.
  const saving = measurements.saveCaptureMeasurements({ path, measurements: [line] });
  await Promise.all([saving, sessions.removeCapture({ path })]);
  expect(fs.readdirSync(folder)).toEqual([]);
  expect(sessions.sessionInfo().captures).toEqual([]);
});
