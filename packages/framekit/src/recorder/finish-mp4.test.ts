/*
 * Checks that `finishMp4` keeps every picture of a fragmented file, even when a disk operation
 * fails or the end of the file is missing. FFmpeg encodes one fragmented sample, and the hashes of
 * its decoded pictures are taken once as the reference. Each test then converts a fresh copy at
 * `path` and compares the hashes again.
 */
import { execFileSync } from "node:child_process";
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { finishMp4 } from "./finish-mp4.ts";

const disk = vi.hoisted(() => ({ stepsLeft: Number.POSITIVE_INFINITY }));
vi.mock("node:fs", async (original) => {
  const real = await original<typeof fs>();
  const failing =
    <A extends unknown[], R>(step: (...args: A) => R) =>
    (...args: A): R => {
      // The counter equals 0 only once and then turns negative, so a single step throws and the
      // writes that restore the old header succeed. Infinity stays Infinity when decremented, so
      // by default nothing fails.
      if (disk.stepsLeft-- === 0) throw new Error("No space left on device");
      return step(...args);
    };
  return {
    ...real,
    writeSync: failing(real.writeSync as (...args: unknown[]) => number),
    ftruncateSync: failing(real.ftruncateSync),
    fsyncSync: failing(real.fsyncSync),
  };
});

const folder = fs.mkdtempSync(join(tmpdir(), "finish-mp4-"));
const path = join(folder, "video.mp4");
const fragmented = join(folder, "fragmented.mp4");
let pictures: string[];

beforeAll(() => {
  execFileSync("ffmpeg", [
    ...["-v", "error", "-f", "lavfi", "-i", "testsrc2=size=64x64:rate=10:duration=3"],
    ...["-c:v", "libx264", "-preset", "superfast", "-bf", "0", "-g", "10", "-pix_fmt", "yuv420p"],
    ...["-video_track_timescale", "10000000", "-movflags", "+empty_moov+default_base_moof+frag_keyframe"],
    fragmented,
  ]);
  fs.copyFileSync(fragmented, path);
  pictures = decodedPictures();
});
beforeEach(() => {
  disk.stepsLeft = Number.POSITIVE_INFINITY;
  fs.copyFileSync(fragmented, path);
});
afterAll(() => fs.rmSync(folder, { recursive: true }));

function decodedPictures(): string[] {
  const args = ["-v", "error", "-xerror", "-i", path, "-fps_mode", "passthrough", "-f", "framemd5", "pipe:1"];
  // Timestamps are not compared: a fragmented file does not store the duration of its last frame.
  return execFileSync("ffmpeg", args, { encoding: "utf8" }).match(/\w{32}$/gm) ?? [];
}

test("the finished file contains the same frames", () => {
  // 30 frames at 10 per second span 29 intervals of 100 ms; the last frame's own duration is not
  // counted.
  expect(finishMp4(path, 10)).toEqual({ frames: 30, durationMs: 2900 });
  expect(decodedPictures()).toEqual(pictures);
});

// The steps are: truncate, write the index, flush, write the header, flush.
test.each([0, 1, 2, 3, 4])("the file still plays if a disk write fails after %i steps", (steps) => {
  disk.stepsLeft = steps;
  expect(finishMp4(path, 10)).toMatchObject({ frames: 30, failure: new Error("No space left on device") });
  expect(decodedPictures()).toEqual(pictures);
});

test("a truncated fragment is dropped", () => {
  fs.truncateSync(path, fs.readFileSync(path).lastIndexOf("moof") + 1000);
  expect(finishMp4(path, 10)).toMatchObject({ frames: 20 });
  expect(decodedPictures()).toEqual(pictures.slice(0, 20));
  // The finished file begins with a 32-byte `ftyp` box, so 20 bytes hold no complete box.
  fs.truncateSync(path, 20);
  expect(finishMp4(path, 10)).toEqual({ frames: 0, durationMs: 0 });
});
