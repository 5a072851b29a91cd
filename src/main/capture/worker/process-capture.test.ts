/*
 * Runs processCapture with real JPEG encoding and a real temporary folder, on small synthetic
 * frames. The tests build a job from candidates, then check the returned record against the file
 * on the disk. They cover the choice of the best frame, JPEGs that come ready from the camera,
 * mirroring, the embedded UUID and failures while writing. The last test replaces single file
 * system functions to make the write fail at one step after another.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { encodeJpegFromBgra, imageCodec } from "@quillon/framekit";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readExifCaptureMetadata } from "../metadata/exif-utils.ts";
import type { CaptureCandidate, EncodedCaptureFrame, RawCaptureFrame } from "../photo/capture-frame.ts";
import type { CaptureJob } from "./capture-job.ts";
import { processCapture } from "./process-capture.ts";

let folder: string;
beforeEach(() => {
  folder = fs.mkdtempSync(join(tmpdir(), "process-capture-"));
});
// The mocks go first, so a test that failed halfway cannot leave a broken file system function to
// the next one.
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true });
});

const encode = (pixels: Uint8Array, width: number, height: number) =>
  encodeJpegFromBgra(imageCodec, pixels, width, height, 98);

/**
 * Gives all four bytes of a pixel the same value, so the order of the channels does not matter. At
 * a width of 60, pixel (1, 1) has index 61 and fills bytes 244 to 247.
 */
function greyFrame(lumaAt: (x: number, y: number) => number, width = 60, height = 40): RawCaptureFrame {
  const data = new Uint8Array(width * height * 4);
  for (let i = 0; i < width * height; i++)
    data.fill(lumaAt(i % width, Math.floor(i / width)), i * 4, i * 4 + 4);
  return { width, height, bytesPerRow: width * 4, pixelFormat: "rgba", data };
}
const flat = greyFrame(() => 110);
/**
 * Diagonal stripes three pixels wide give strong edges. The size differs from that of `flat`, so
 * the saved dimension shows which frame was chosen.
 */
const sharpFrame = greyFrame((x, y) => ((x + y) % 6 < 3 ? 205 : 45), 64, 48);
const raw = (frame: RawCaptureFrame, offsetMs = 0): CaptureCandidate => ({
  frame,
  scoringFrame: frame,
  offsetMs,
});

/**
 * The payload is merged separately and last, so a test can change one of its fields and keep the
 * other defaults.
 */
function job(candidates: CaptureCandidate[], changes: Partial<CaptureJob> = {}): CaptureJob {
  const payload = {
    captureUuid: "12345678-1234-1234-1234-123456789abc",
    timestamp: "2026-07-22T12:00:00.000Z",
    finger: "R5",
    fingerSector: "NONE",
  };
  return {
    id: 1,
    candidates,
    bestMomentEnabled: true,
    sessionPath: folder,
    outputDirectory: folder,
    storageMode: "session",
    appVersion: "1.2.3",
    ...changes,
    payload: { ...payload, ...changes.payload },
  };
}

// The offset of 55.4 ms is expected as 55, because the record holds whole milliseconds.
test("the sharpest frame is saved, and the record has that frame's size", async () => {
  const { metadata, id, path } = await processCapture(job([raw(flat), raw(sharpFrame, 55.4)]), encode);
  expect(metadata.bestMoment).toMatchObject({
    enabled: true,
    candidateCount: 2,
    selectedIndex: 1,
    selectedOffsetMs: 55,
    selectionReason: "best-score",
  });
  expect(metadata.dimension).toEqual({ width: 64, height: 48 });
  expect(id).toBe(`${path}:${Date.parse(metadata.timestamp)}`);
});

/**
 * Sixty pixels of four bytes need 240 bytes per row, so scoring throws on a row of 10.
 */
const broken = { ...flat, bytesPerRow: 10 };
test.each([
  [
    "switched off",
    [raw(flat), raw(sharpFrame)],
    false,
    { selectedIndex: 0, selectionReason: "single-frame" },
  ],
  ["one frame", [raw(flat)], true, { score: -1.92, selectionReason: "single-frame" }],
  [
    "a frame that cannot be scored",
    [raw(flat), { frame: flat, scoringFrame: broken, offsetMs: 9 }],
    true,
    { selectedIndex: 0, score: null, selectionReason: "fallback" },
  ],
])("best moment: %s", async (_, candidates, bestMomentEnabled, expected) => {
  const { metadata } = await processCapture(job(candidates, { bestMomentEnabled }), encode);
  expect(metadata.bestMoment).toMatchObject(expected);
  // Holds for the fallback too: scoring gives no hash there, so it comes from the pixels that are
  // encoded.
  expect(metadata.perceptualHash).toMatch(/^[0-9a-f]{16}$/);
});

async function cameraJpeg(): Promise<EncodedCaptureFrame> {
  const data = await encode(sharpFrame.data.slice(), 64, 48);
  return { width: 64, height: 48, mimeType: "image/jpeg", data };
}

test("the camera's own JPEG keeps every byte of its picture", async () => {
  const frame = await cameraJpeg();
  // An encoder that rejects proves that the camera's JPEG is not encoded again.
  const refuse = () => Promise.reject(new Error("nothing to encode"));
  const { path } = await processCapture(job([{ frame, scoringFrame: sharpFrame, offsetMs: 0 }]), refuse);
  // The bytes ffda mark the start of the scan data in a JPEG. The comparison begins there because
  // the metadata in front of it changes when EXIF is added.
  const picture = (jpeg: Uint8Array) => Buffer.from(jpeg).subarray(Buffer.from(jpeg).indexOf("ffda", "hex"));
  expect(picture(fs.readFileSync(path))).toEqual(picture(frame.data));
});

test("a camera's JPEG that a tag turns by a quarter is saved as it was seen, without the tag", async () => {
  const { data } = await cameraJpeg();
  // Orientation 6 asks the viewer for a quarter turn: the header still says 64 by 48, while the
  // decoded picture is 48 by 64. That difference in width makes processCapture encode the decoded
  // pixels instead of keeping the file.
  const turned = await sharp(data).withMetadata({ orientation: 6 }).toBuffer();
  const { width, height, pixels } = await imageCodec.decodeJpeg(turned);
  const scoringFrame = { width, height, bytesPerRow: width * 4, pixelFormat: "bgra", data: pixels } as const;
  const frame = { width, height, mimeType: "image/jpeg", data: turned };
  const { path, metadata } = await processCapture(job([{ frame, scoringFrame, offsetMs: 0 }]), encode);
  expect(metadata.dimension).toEqual({ width: 48, height: 64 });
  const saved = await sharp(path).metadata();
  expect(saved).toMatchObject({ width: 48, height: 64 });
  expect(saved.orientation).toBeUndefined();
});

test("a mirrored photo is encoded from mirrored pixels, and a camera's JPEG is refused", async () => {
  const imageMirroring = { horizontal: true, vertical: false };
  const half = greyFrame((x) => (x < 30 ? 200 : 20));
  const encoded = vi.fn(encode);
  const payload = { ...job([]).payload, imageMirroring };
  const { metadata } = await processCapture(job([raw(half)], { payload }), encoded);
  // The left half is 200 and the right half 20, so after a horizontal flip the first byte is 20.
  expect(encoded.mock.calls[0]![0][0]).toBe(20);
  expect(metadata.perceptualHash).not.toBe(
    (await processCapture(job([raw(half)]), encode)).metadata.perceptualHash,
  );

  const candidate = { frame: await cameraJpeg(), scoringFrame: sharpFrame, offsetMs: 0 };
  await expect(processCapture(job([candidate], { payload }), encode)).rejects.toThrow(
    "A native JPEG capture cannot be mirrored without decoding",
  );
});

test("a photo whose UUID cannot be embedded is rejected", async () => {
  const noJpeg = async () => new Uint8Array([1, 2, 3]);
  await expect(processCapture(job([raw(flat)]), noJpeg)).rejects.toThrow(
    "Could not embed the capture UUID in the JPEG metadata",
  );
  await expect(processCapture(job([]), encode)).rejects.toThrow("Invalid capture job payload");
  // Both jobs fail before the write, so not even an unfinished file may remain.
  expect(fs.readdirSync(folder)).toEqual([]);
});

const DISK_STEPS = ["writeFileSync", "renameSync", "openSync", "fsyncSync", "closeSync"] as const;

// Each round makes one disk call fail: the first in round one, the second in round two, and so on,
// counted across all the functions in DISK_STEPS. A round may also succeed despite its failing
// step, and must then leave the complete photo under its final name.
test("whichever step on the disk fails, there is a whole photo or none at all", async () => {
  let failures = 0;
  for (let failing = 1; ; failing++) {
    let steps = 0;
    for (const step of DISK_STEPS) {
      // Taken before the spy is installed; afterwards the same lookup would return the mock and
      // call itself.
      const real = fs[step] as (...parameters: unknown[]) => unknown;
      vi.spyOn(fs, step).mockImplementation(((...parameters: unknown[]) => {
        if (++steps !== failing) return real(...parameters);
        // A full disk often leaves a partial write.
        if (step === "writeFileSync") fs.appendFileSync(parameters[0] as string, "part");
        throw Object.assign(new Error("write failed"), { code: "ENOSPC" });
      }) as never);
    }
    const outcome = await processCapture(job([raw(flat)]), encode).catch((error) => error);
    vi.restoreAllMocks();
    const files = fs.readdirSync(folder);
    if (outcome instanceof Error) {
      failures++;
      expect(outcome).toMatchObject({ code: "ENOSPC" });
      expect(files).toEqual([]);
    } else {
      expect(files).toEqual([outcome.fileName]);
      expect(readExifCaptureMetadata(fs.readFileSync(outcome.path)).finger).toBe("R5");
      fs.rmSync(outcome.path);
    }
    // Fewer calls than `failing` means that nothing failed in this round, so every step has had
    // its turn. With six calls, round seven would be the last.
    if (steps < failing) break;
  }
  // Guards against a loop that passes because the mocks were hardly reached.
  expect(failures).toBeGreaterThan(3);
});
