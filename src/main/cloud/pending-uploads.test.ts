import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { PendingUploads } from "./pending-uploads.ts";

test("the next run stores each photo that was neither stored nor removed, in its own submission", async () => {
  const home = mkdtempSync(join(tmpdir(), "vistrel-pending-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const folder = join(home, "journal");
  const uploadSubmissionImage = vi.fn();
  const uploads = () =>
    uploadSubmissionImage.mock.calls.map(([request, photo]) => [photo.id, request.submissionId]);

  const firstRun = new PendingUploads(folder, { uploadSubmissionImage });
  const take = (id: string, remoteSubmissionId?: string) => {
    const photo = { id, path: join(home, id, "photo.jpg"), fileName: id, metadata: {}, remoteSubmissionId };
    mkdirSync(join(home, id));
    writeFileSync(photo.path, "");
    firstRun.add(photo);
    return photo;
  };
  take("a", "monday");
  take("b", "tuesday");
  take("in a session folder");
  firstRun.markStored(take("stored", "monday"));
  rmSync(take("removed", "monday").path);
  writeFileSync(join(folder, "truncated.json"), "{");
  await firstRun.storeLeftovers();
  expect(uploads()).toEqual([]);

  const secondRun = new PendingUploads(folder, { uploadSubmissionImage });
  uploadSubmissionImage.mockRejectedValueOnce(new Error("HTTP 404"));
  await Promise.all([secondRun.storeLeftovers(), secondRun.storeLeftovers()]);
  expect(readdirSync(folder)).toEqual(["a.json"]);
  await secondRun.storeLeftovers();
  expect(uploads()).toEqual([
    ["a", "monday"],
    ["b", "tuesday"],
    ["a", "monday"],
  ]);
  expect(readdirSync(folder)).toEqual([]);
});
