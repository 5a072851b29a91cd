/*
 * Checks that a photo removed while its upload is held up by a pending change also disappears from
 * the submission. Real CaptureSessions and PendingUploads run on a fake camera folder and mocked
 * submission calls, all placed in the shared state. The test then starts a slow change, an upload
 * and a removal, in that order.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { type FakeCamera, fakeCamera } from "../../../../test/fake-camera.ts";
import type { CaptureRecord } from "../../../shared/contract/index.ts";
import { CaptureSessions } from "../../capture/session/capture-sessions.ts";
import { PendingUploads } from "../../cloud/pending-uploads.ts";
import { temporaryCaptureRoot } from "../../foundation/capture-paths.ts";
import { sharedState } from "../../runtime/state.ts";
import { uploadCapture } from "../operations/cloud.ts";
import { captureHandlers } from "./capture.ts";

/**
 * A shallow copy taken before the test replaces any services, from which afterEach restores the
 * shared state.
 */
const initialState = { ...sharedState };
let camera: FakeCamera;
afterEach(() => {
  Object.assign(sharedState, initialState);
  camera.remove();
});

test("a photo that is deleted while its upload waits for its measurements leaves the submission", async () => {
  camera = fakeCamera();
  const sessions = new CaptureSessions(camera, { isRecordingInto: () => false, end() {} });
  const submissions = {
    uploadSubmissionImage: vi.fn(async () => ({ submissionId: "monday", imageId: "7", image: null })),
    deleteSubmissionImage: vi.fn(),
    getSubmission: vi.fn(),
  };
  const pendingUploads = new PendingUploads({
    storageDir: camera.root,
    submissions,
    account: () => ({}),
    keepRefusedPhotos: async () => [],
    reportWaitingPhotos() {},
  });
  Object.assign(sharedState, {
    cameraService: { capture: { sessions } },
    cloudService: { pendingUploads },
    settingsStore: {},
    proxyService: {},
    appConfig: {},
  });
  const path = join(camera.root, "photo", "L2.jpeg");
  // Creates one level only, so it relies on camera.root existing already.
  mkdirSync(dirname(path));
  writeFileSync(path, "");
  sessions.current.add({ id: "a", path, fileName: "L2.jpeg", metadata: {} } as CaptureRecord);

  // Keeps a change to capture "a" pending for 20 ms. It is not awaited, so the upload and the
  // removal below both start while it runs.
  void sessions.change({ id: "a" }, () => setTimeout(20));
  const upload = uploadCapture({ submissionId: "monday", captureId: "a" });
  const removal = captureHandlers()["capture:remove"]({ id: "a", path, mayBeStored: true });
  // Waits for both without failing on a rejection, since the test judges the end state and not the
  // two answers.
  await Promise.allSettled([upload, removal]);
  const image = { submissionId: "monday", organizationId: null, imageId: "7" };
  // Polled because the deletion may follow after both promises have settled. The nested array
  // demands exactly one call with exactly this image, whose id "7" comes from the mocked upload.
  await expect.poll(() => submissions.deleteSubmissionImage.mock.calls).toEqual([[image]]);
  // The files are removed afterwards. A warning that is logged after the test's end can fail the whole run.
  await expect.poll(() => readdirSync(temporaryCaptureRoot(camera.root))).toEqual([]);
});
