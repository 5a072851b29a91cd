/*
 * Runs cameras against real ffmpeg processes that read a generated pattern or a file in place of a
 * device. Each test starts a camera, puts it on a list that is stopped after the test, and polls
 * its stores or its state, since frames arrive from another thread. Broken pictures, wrong sizes
 * and dying processes are produced on purpose to see what reaches the stores. The tests need
 * ffmpeg and a `ps` that knows `--ppid`.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { ffmpegOutput } from "../engine/ffmpeg.ts";
import type { FrameStore } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import { rawFrameToRgba } from "../pixels/raw-frame.ts";
import { OpenCamera } from "./open-camera.ts";

const cameras: OpenCamera[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it returns the cameras, so none is carried over to the next
  // test. A test may have stopped its camera already, so a second stop must do no harm.
  for (const camera of cameras.splice(0)) camera.stop();
});

/** ffmpeg's test pattern in real time, with the same arguments as a camera. */
function openTestSource(source: string): OpenCamera {
  // `-re` holds ffmpeg to the source's frame rate; otherwise it would generate frames as fast as
  // it can.
  const input = ["-re", "-f", "lavfi", "-i", source];
  const mode = { width: 320, height: 240, frameRate: 30, type: "YUY2" };
  const camera = OpenCamera.start(ffmpegOutput({ input }, mode, "yuy2"));
  cameras.push(camera);
  return camera;
}

function childProcesses(): string[] {
  // Threads share the process id, so ffmpeg counts as a child of this process even when a worker
  // starts it. `ps` lists itself too, and the filter on "lavfi" removes it.
  const list = execFileSync("ps", ["-o", "pid=,args=", "--ppid", String(process.pid)], { encoding: "utf8" });
  return list.split("\n").filter((line) => line.includes("lavfi"));
}

function temporaryFile(name: string): string {
  const folder = mkdtempSync(join(tmpdir(), "framekit-jpeg-"));
  // This runs after the `afterEach` hook, so the camera has been stopped before its input file is
  // deleted.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return join(folder, name);
}

/** Waits for `count` frames and returns the newest. */
async function frame(camera: OpenCamera, count: number) {
  // Sequence numbers start at 1, so the newest number is also the count of frames so far. It may
  // already be past `count` when the frame is read.
  await expect.poll(() => camera.frames.newest).toBeGreaterThanOrEqual(count);
  return camera.frames.read(camera.frames.newest);
}

// The YUV rows use the matrix that the layer does not assume for their width: BT.601 at 1280
// pixels, BT.709 at 320. Colours survive only if the frames are converted on the way.
test.each([
  ["yuy2", 1280, "smpte170m", false],
  ["nv12", 1280, "smpte170m", true],
  ["uyvy", 320, "bt709", false],
  ["bgra", 1280, "smpte170m", false],
] as const)(
  "%s frames %i wide in %s (full range: %s) keep their colours",
  async (stream, width, matrix, fullRange) => {
    const encode = `scale=out_color_matrix=${matrix}:out_range=${fullRange ? "pc" : "tv"},format=yuyv422`;
    const input = ["-re", "-f", "lavfi", "-i", `color=0x00bf00:size=${width}x16,format=rgb24,${encode}`];
    const mode = { width, height: 16, frameRate: 25, type: "YUY2" };
    const camera = OpenCamera.start(ffmpegOutput({ input, encoding: { matrix, fullRange } }, mode, stream));
    cameras.push(camera);
    const { data } = (await frame(camera, 1))!;
    const rgba = rawFrameToRgba(data, width, 16, frameLayout(stream, width, 16).bytesPerRow, stream);
    // 0xbf is 191, and the tolerance covers rounding. Green encoded as BT.601 but decoded as
    // BT.709 would come out near 161 and fail.
    for (const [i, value] of [0, 191, 0].entries()) expect(Math.abs(rgba[i]! - value)).toBeLessThanOrEqual(4);
  },
);

test("a process delivers complete frames and has exited when stop returns", async () => {
  const camera = openTestSource("color=red:size=320x240:rate=30");
  expect(camera.lost).toBe(0);
  const second = await frame(camera, 2);
  expect(second?.data).toHaveLength(320 * 240 * 2);
  // Red at this size is Y 81, U 90, V 240.
  expect([...second!.data.subarray(0, 4)]).toEqual([81, 90, 81, 240]);
  // The last pixels show that the frame is filled to its end and not shifted.
  expect([...second!.data.subarray(-4)]).toEqual([81, 90, 81, 240]);
  expect(childProcesses()).toHaveLength(1);
  expect(camera.stop()).toBe(true);
  // There is no polling here: the process must be gone by the time `stop` returns.
  expect(childProcesses()).toEqual([]);
});

test.each([
  ["YUY2", "yuy2"],
  ["MJPG", "mjpeg"],
] as const)("the first %s frame does not wait for the next one", async (type, stream) => {
  const file = temporaryFile("camera.jpg");
  writeFileSync(file, jpeg("white"));
  // The second frame follows after ten minutes.
  const input = ["-re", "-f", "image2", "-loop", "1", "-framerate", "1/600", "-i", file];
  const mode = { width: 320, height: 240, frameRate: 30, type };
  const camera = OpenCamera.start(ffmpegOutput({ input }, mode, stream));
  cameras.push(camera);
  // A reader that recognised the end of a picture only by the start of the next would run into the
  // poll's timeout.
  await frame(camera, 1);
});

test("a killed process counts as a lost camera", async () => {
  const camera = openTestSource("color=red:size=320x240:rate=30");
  await frame(camera, 1);
  // Each line starts with the process id, perhaps after spaces; `parseInt` skips those and stops
  // at the first character that is no digit.
  process.kill(Number.parseInt(childProcesses()[0]!, 10), "SIGKILL");
  await expect.poll(() => camera.lost).toBeLessThan(0);
});

// In the second case `env` runs in front of ffmpeg and reports the missing program itself. The
// dots in its pattern accept whichever quotation marks `env` prints.
test.each([
  ["a device that is not there", [], /^\/dev\/video-none: No such file or directory$/],
  ["a missing program", ["env", "no-such-program"], /^env: .no-such-program.: No such file or directory$/],
])("%s fails with the reason", async (_what, launcher, reason) => {
  const input = ["-f", "v4l2", "-i", "/dev/video-none"];
  const mode = { width: 320, height: 240, frameRate: 30, type: "YUY2" };
  const camera = OpenCamera.start(ffmpegOutput({ input, launcher }, mode, "yuy2"));
  cameras.push(camera);
  // This is `RESULT_NO_DEVICE`; both failures end with the same code and differ only in the
  // reason.
  await expect.poll(() => camera.lost).toBe(-19);
  expect(camera.reason).toMatch(reason);
});

/** One JPEG of a single colour. */
function jpeg(colour: string, size = "320x240"): Buffer {
  // `size` ends the filter description, so a caller can append further filters to it after a
  // comma.
  const source = ["-f", "lavfi", "-i", `color=${colour}:size=${size}`, "-frames:v", "1"];
  return execFileSync("ffmpeg", ["-v", "error", ...source, "-c:v", "mjpeg", "-f", "mjpeg", "pipe:1"]);
}

test.each([
  ["is truncated", 0],
  ["lacks data in the middle", 100],
])("a JPEG that %s is dropped, because it would show an older frame or noise", async (_, endLength) => {
  const file = temporaryFile("camera.mjpeg");
  const [white, black] = [jpeg("white"), jpeg("black")];
  // With 0 this is empty and the picture just breaks off. With 100 the JPEG's real ending follows
  // the gap, so an end marker alone does not prove a picture complete.
  const end = black.subarray(black.length - endLength);
  const pictures = Buffer.concat([white, white, black.subarray(0, black.length / 2), end]);
  // These are 600 pictures, enough for 20 seconds at 30 frames per second, and every third one is
  // broken.
  writeFileSync(file, Buffer.concat(Array(200).fill(pictures)));
  const mode = { width: 320, height: 240, frameRate: 30, type: "MJPG" };
  const device = { input: ["-re", "-f", "mjpeg", "-framerate", "30", "-i", file] };
  const camera = OpenCamera.start(ffmpegOutput(device, mode, "mjpeg"));
  cameras.push(camera);
  await expect.poll(() => camera.jpegs!.newest).toBeGreaterThan(9);
  const newest = (store: FrameStore) => [0, 1].map((age) => store.read(store.newest - age)!.data);
  const jpegs = await Promise.all(newest(camera.jpegs!).map((data) => sharp(data).raw().toBuffer()));
  // The first byte is 255 for white, both as red in the pixels from sharp and as full-range luma
  // in the decoded frame. Black would give 0.
  for (const picture of [...jpegs, ...newest(camera.frames)]) expect(picture[0]).toBe(255);
});

test("a camera that truncates every JPEG is decoded leniently", async () => {
  const file = temporaryFile("camera.jpg");
  // Every picture lacks its last 100 bytes, end marker included. Dropping them all would leave
  // this camera without an image.
  writeFileSync(file, jpeg("white").subarray(0, -100));
  const mode = { width: 320, height: 240, frameRate: 60, type: "MJPG" };
  const device = { input: ["-re", "-f", "image2", "-loop", "1", "-framerate", "60", "-i", file] };
  const camera = OpenCamera.start(ffmpegOutput(device, mode, "mjpeg"));
  cameras.push(camera);
  // Until the first frame arrives there is nothing to read; the `?.` lets the poll try again.
  await expect.poll(() => camera.frames.read(camera.frames.newest)?.data[0]).toBe(255);
});

test("a frame of another size than requested is dropped, because its scale would be wrong", async () => {
  const file = temporaryFile("camera.jpg");
  writeFileSync(file, jpeg("black", "640x480"));
  const mode = { width: 320, height: 240, frameRate: 10, type: "MJPG" };
  const device = { input: ["-re", "-f", "image2", "-loop", "1", "-framerate", "10", "-i", file] };
  const camera = OpenCamera.start(ffmpegOutput(device, mode, "mjpeg"));
  cameras.push(camera);
  await expect.poll(() => camera.frames.dropped).toBeGreaterThan(1);
  // The drop count shows that pictures did arrive, so the zeros mean that both stores refused
  // them.
  expect([camera.frames.newest, camera.jpegs!.newest]).toEqual([0, 0]);
});

test("a frame with odd dimensions arrives complete", async () => {
  const file = temporaryFile("camera.jpg");
  // The appended filter makes the JPEG greyscale, so it has no colour planes.
  writeFileSync(file, jpeg("red", "321x241,format=gray"));
  const input = ["-re", "-f", "image2", "-loop", "1", "-i", file];
  const mode = { width: 321, height: 241, frameRate: 30, type: "MJPG" };
  const camera = OpenCamera.start(ffmpegOutput({ input }, mode, "mjpeg"));
  cameras.push(camera);
  const second = await frame(camera, 2);
  // The chroma planes of "i420" have half the width and height, which odd dimensions do not divide
  // evenly; such frames come as "bgra" with 4 bytes a pixel.
  expect(second).toMatchObject({ width: 321, height: 241, pixelFormat: "bgra" });
  expect(second!.data).toHaveLength(321 * 241 * 4);
});

test("the camera's original JPEGs are kept alongside the decoded frames", async () => {
  const file = temporaryFile("camera.mjpeg");
  const source = ["-f", "lavfi", "-i", "testsrc2=size=640x480:rate=30", "-t", "2"];
  execFileSync("ffmpeg", ["-v", "error", ...source, "-c:v", "mjpeg", "-f", "mjpeg", file]);
  const mode = { width: 640, height: 480, frameRate: 30, type: "MJPG" };
  const device = { input: ["-re", "-f", "mjpeg", "-framerate", "30", "-i", file] };
  const camera = OpenCamera.start(ffmpegOutput(device, mode, "mjpeg"));
  cameras.push(camera);
  // "i420" takes 1.5 bytes a pixel: a full luma plane and two chroma planes of a quarter each.
  expect((await frame(camera, 3))?.data).toHaveLength((640 * 480 * 3) / 2);
  await expect.poll(() => camera.jpegs!.newest).toBeGreaterThan(1);
  const jpeg = camera.jpegs!.read(camera.jpegs!.newest)!.data;
  const { info } = await sharp(jpeg).raw().toBuffer({ resolveWithObject: true });
  expect(info).toMatchObject({ width: 640, height: 480 });
  // FF D9 is the JPEG end marker, so the stored picture is neither cut short nor followed by other
  // bytes.
  expect([...jpeg.subarray(-2)]).toEqual([0xff, 0xd9]);
});
