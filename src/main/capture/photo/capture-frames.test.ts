/*
 * Checks which source CaptureFrames picks for a photo: the preview, a grab or the camera's own
 * JPEG. The fake camera gives each source its own pixel format or type, so the result reveals
 * where the frame came from.
 */
import type { EncodedFrameGrab, FrameRead } from "@quillon/framekit";
import { afterEach, expect, test } from "vitest";
import { type FakeCamera, fakeCamera } from "../../../../test/fake-camera.ts";
import { CaptureFrames } from "./capture-frames.ts";

let camera: FakeCamera;
afterEach(() => camera.remove());

/**
 * Four pixels of 4 bytes need 16 bytes a row, and two rows need 32. The buffer is exactly large
 * enough, so the cases with 31 bytes or a row of 15 fail by one.
 */
const pixels = { width: 4, height: 2, bytesPerRow: 16, data: new Uint8Array(32) };
const preview = (changes: Partial<FrameRead> = {}): FrameRead => ({
  result: 0,
  ...pixels,
  pixelFormat: "rgba",
  ...changes,
});
/**
 * BGRA, while the preview is RGBA: the format alone tells a grab from the preview.
 */
const grabbed = { result: 0, ...pixels, pixelFormat: "bgra" as const };

test.each<[string, Partial<FrameRead>, (camera: FakeCamera) => void, "rgba" | "bgra"]>([
  ["RGBA is taken as it is", {}, () => {}, "rgba"],
  ["YUV is converted by a grab", { pixelFormat: "i420" }, () => {}, "bgra"],
  ["too few bytes", { data: new Uint8Array(31) }, () => {}, "bgra"],
  ["too short a row", { bytesPerRow: 15 }, () => {}, "bgra"],
  ["a failed read", { result: -256 }, () => {}, "bgra"],
  ["lent slots are never pinned", {}, (it) => (it.previewDirectViews = [new Uint8Array(1)]), "bgra"],
  ["native YUV is not even read", {}, (it) => (it.supportsNativeCameraOutput = () => true), "bgra"],
])("the preview as a photo: %s", (_, read, prepare, source) => {
  camera = fakeCamera({ cameraPreviewGetLatest: () => preview(read), cameraGrabFrame: () => grabbed });
  prepare(camera);
  expect(new CaptureFrames(camera).resolveCaptureFrame()?.pixelFormat).toBe(source);
});

const jpeg: EncodedFrameGrab = {
  result: 0,
  mimeType: "image/jpeg",
  data: new Uint8Array([0xff, 0xd8, 0xff, 0xdb]),
  width: 4,
  height: 2,
  sequence: 7,
};
// The columns are whether the JPEG may be kept, changes to the grab, the selected format type and
// whether the JPEG is kept. The type " mjpg" also covers the trimming and the upper case.
test.each<[string, boolean, Partial<EncodedFrameGrab>, string, boolean]>([
  ["is kept", true, {}, " mjpg", true],
  ["is not kept when the photo is mirrored", false, {}, "MJPG", false],
  ["is not asked for in another format", true, {}, "NV12", false],
  ["needs a frame of its own size to be judged by", true, { width: 8 }, "MJPG", false],
  ["has to be one", true, { data: new Uint8Array(4) }, "MJPG", false],
])("the camera's own JPEG %s", (_, mayKeep, changes, type, isKept) => {
  camera = fakeCamera({
    cameraGrabFrame: () => grabbed,
    cameraGrabEncodedFrame: () => ({ ...jpeg, ...changes }),
  });
  camera.selectedFormat = { ...camera.selectedFormat!, type };
  const candidate = new CaptureFrames(camera).resolveCaptureCandidate(mayKeep, 5);
  expect("mimeType" in candidate!.frame).toBe(isKept);
  // Scoring uses the grabbed pixels in every case, even when the photo keeps the JPEG.
  expect(candidate).toMatchObject({ scoringFrame: { pixelFormat: "bgra" }, offsetMs: 5 });
});
