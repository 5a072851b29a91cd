import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { HttpStatusError } from "./api/http.ts";
import { type Account, type PendingPhoto, PendingUploads } from "./pending-uploads.ts";

const CLOUD = "https://api.clinic.test/";

let storageDir: string;
let journal: string;
let photos: string;
const uploadSubmissionImage = vi.fn();
const keepRefusedPhotos = vi.fn(async (refused: PendingPhoto[]) => refused);
beforeEach(() => {
  storageDir = mkdtempSync(join(tmpdir(), "vistrel-pending-"));
  journal = join(storageDir, "pending-uploads");
  photos = join(storageDir, "Vistrel_TemporaryCaptures");
});
afterEach(() => {
  rmSync(storageDir, { recursive: true });
  vi.resetAllMocks();
  vi.useRealTimers();
});

const start = (account: Account) =>
  new PendingUploads({
    storageDir,
    submissions: { uploadSubmissionImage },
    account: () => account,
    keepRefusedPhotos,
  });

/** The program after a start. Without an API URL, it is in local mode. */
const newRun = (apiURL?: string, userId?: string) => start({ apiURL, userId });

function writePhoto(id: string, remoteSubmissionId?: string, folder = photos): PendingPhoto {
  const path = join(folder, id, "L2.jpeg");
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "");
  return { id, path, fileName: "L2.jpeg", metadata: {}, remoteSubmissionId };
}

const uploads = () =>
  uploadSubmissionImage.mock.calls.map(([request, photo]) => [photo.id, request.submissionId]);

test("the next run stores what was neither stored nor removed, and then deletes every photo", async () => {
  const firstRun = newRun(CLOUD, "eva");
  const [monday, tuesday, stored] = [
    writePhoto("a", "monday"),
    writePhoto("b", "tuesday"),
    writePhoto("stored", "monday"),
  ];
  for (const photo of [monday, tuesday, stored, writePhoto("of a session folder")]) await firstRun.add(photo);
  await firstRun.remove(stored);
  await firstRun.storeLeftovers();
  expect(uploads()).toEqual([]);

  const secondRun = newRun(CLOUD, "eva");
  secondRun.deleteStoredPhotos();
  expect(readdirSync(photos)).toEqual(["a", "b"]);
  await Promise.all([secondRun.storeLeftovers(), secondRun.storeLeftovers()]);
  expect(uploads()).toEqual([
    ["a", "monday"],
    ["b", "tuesday"],
  ]);
  expect([...readdirSync(journal), ...readdirSync(photos)]).toEqual([]);
});

test("a photo is sent only to the cloud that it was taken for", async () => {
  await newRun(CLOUD, "eva").add(writePhoto("a", "monday"));
  await newRun("https://other.test/", "eva").storeLeftovers();
  expect(uploads()).toEqual([]);
  await newRun(CLOUD, "max").storeLeftovers();
  expect(uploads()).toEqual([["a", "monday"]]);
});

test.each([
  ["another database", "1", "2", "waits"],
  ["the same database", "1", "1", "is stored"],
  ["a database that is not known yet", "1", undefined, "is stored"],
  ["any database, by an older version,", undefined, "2", "is stored"],
])("in local mode, a photo taken for %s (%s, now %s) %s", async (_, takenFor, current, outcome) => {
  await start({ databaseId: takenFor }).add(writePhoto("a", "monday"));
  await start({ databaseId: current }).storeLeftovers();
  expect(uploads()).toHaveLength(outcome === "waits" ? 0 : 1);
  expect(readdirSync(photos)).toEqual(outcome === "waits" ? ["a"] : []);
  await start({ databaseId: takenFor }).storeLeftovers();
  expect(uploads()).toEqual([["a", "monday"]]);
});

test("photos that an older version left in the system's temporary folder are stored", async () => {
  const photo = writePhoto("a", "monday", join(storageDir, "tmp"));
  mkdirSync(journal);
  writeFileSync(join(journal, "a.json"), JSON.stringify(photo));
  const run = newRun();
  run.deleteStoredPhotos();
  await run.storeLeftovers();
  expect(uploads()).toEqual([["a", "monday"]]);
  expect(existsSync(photo.path)).toBe(false);
});

test("an unreadable journal or entry deletes no photo", async () => {
  writePhoto("a");
  newRun().deleteStoredPhotos();
  expect(readdirSync(photos)).toEqual(["a"]);

  mkdirSync(journal);
  writeFileSync(join(journal, "a.json"), "");
  const run = newRun();
  run.deleteStoredPhotos();
  await run.storeLeftovers();
  expect(keepRefusedPhotos.mock.calls).toMatchObject([[[{ path: join(photos, "a/L2.jpeg") }]]]);
});

const refusal = (status: number, errorCode?: string) =>
  new HttpStatusError(new Response(null, { status }), JSON.stringify({ errorCode }));

test.each([
  ["a deleted submission", "refused", refusal(404), "eva"],
  ["a submission that another user may not see", "kept", refusal(404), "max"],
  ["a missing right", "kept", refusal(403), "eva"],
  ["a picture that nobody can store", "refused", refusal(400, "IMAGE_INVALID"), "max"],
  ["a full quota", "kept", refusal(400, "MONTHLY_UPLOADED_IMAGES_IS_OVER_LIMIT"), "eva"],
  ["an overloaded server", "sent again", refusal(503), "eva"],
])("after %s, the photo is %s", async (_, outcome, error, user) => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await newRun(CLOUD, "eva").add(writePhoto("a", "monday"));
  const run = newRun(CLOUD, user);
  uploadSubmissionImage.mockRejectedValueOnce(error);
  // The photos could not be copied at first, for example to a full disk.
  keepRefusedPhotos.mockResolvedValueOnce([]);
  await run.storeLeftovers();
  expect(keepRefusedPhotos).toHaveBeenCalledTimes(outcome === "refused" ? 1 : 0);
  expect(readdirSync(photos)).toEqual(["a"]);

  // Only a server that could not respond is asked again without a new sign-in.
  expect(vi.getTimerCount()).toBe(outcome === "sent again" ? 1 : 0);
  if (outcome === "sent again") vi.advanceTimersByTime(60_000);
  else void run.storeLeftovers();
  await vi.waitFor(() => expect(readdirSync(photos)).toEqual([]));
});
