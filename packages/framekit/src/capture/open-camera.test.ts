import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { ffmpegOutput } from "../engine/ffmpeg.ts";
import { frameLayout } from "../frames/layout.ts";
import { rawFrameToRgba } from "../pixels/raw-frame.ts";
import { OpenCamera } from "./open-camera.ts";

const cameras: OpenCamera[] = [];
afterEach(() => {
  for (const camera of cameras.splice(0)) camera.stop();
});

/** ffmpeg's test pattern in real time, with the same arguments as a camera. */
function openTestSource(source: string): OpenCamera {
  const input = ["-re", "-f", "lavfi", "-i", source];
  const mode = { width: 320, height: 240, frameRate: 30, type: "YUY2" };
  const camera = OpenCamera.start(ffmpegOutput({ input }, mode, "yuy2"));
  cameras.push(camera);
  return camera;
}

function childProcesses(): string[] {
  const list = execFileSync("ps", ["-o", "pid=,args=", "--ppid", String(process.pid)], { encoding: "utf8" });
  return list.split("\n").filter((line) => line.includes("lavfi"));
}

/** Waits for `count` frames and returns the newest. */
async function frame(camera: OpenCamera, count: number) {
  await expect.poll(() => camera.frames.newest).toBeGreaterThanOrEqual(count);
  return camera.frames.read(camera.frames.newest);
}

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
  expect([...second!.data.subarray(-4)]).toEqual([81, 90, 81, 240]);
  expect(childProcesses()).toHaveLength(1);
  expect(camera.stop()).toBe(true);
  expect(childProcesses()).toEqual([]);
});

test("a killed process counts as a lost camera", async () => {
  const camera = openTestSource("color=red:size=320x240:rate=30");
  await frame(camera, 1);
  process.kill(Number.parseInt(childProcesses()[0]!, 10), "SIGKILL");
  await expect.poll(() => camera.lost).toBeLessThan(0);
});

test.each([
  ["a device that is not there", [], /^\/dev\/video-none: No such file or directory$/],
  ["a missing program", ["env", "no-such-program"], /^env: .no-such-program.: No such file or directory$/],
])("%s fails with the reason", async (_what, launcher, reason) => {
  const input = ["-f", "v4l2", "-i", "/dev/video-none"];
  const mode = { width: 320, height: 240, frameRate: 30, type: "YUY2" };
  const camera = OpenCamera.start(ffmpegOutput({ input, launcher }, mode, "yuy2"));
  cameras.push(camera);
  await expect.poll(() => camera.lost).toBe(-19);
  expect(camera.reason).toMatch(reason);
});

/** One JPEG of a single colour. */
function jpeg(colour: string, size = "320x240"): Buffer {
  const source = ["-f", "lavfi", "-i", `color=${colour}:size=${size}`, "-frames:v", "1"];
  return execFileSync("ffmpeg", ["-v", "error", ...source, "-c:v", "mjpeg", "-f", "mjpeg", "pipe:1"]);
}

test("a truncated JPEG is dropped, because its remainder would show an older frame", async () => {
  const folder = mkdtempSync(join(tmpdir(), "framekit-jpeg-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "camera.mjpeg");
  const white = jpeg("white");
  const broken = jpeg("black").subarray(0, white.length / 2);
  writeFileSync(file, Buffer.concat([white, white, white, broken, white, white]));
  const mode = { width: 320, height: 240, frameRate: 10, type: "MJPG" };
  const device = { input: ["-re", "-f", "mjpeg", "-framerate", "10", "-i", file], keepJpeg: true };
  const camera = OpenCamera.start(ffmpegOutput(device, mode, "mjpeg"));
  cameras.push(camera);
  await expect.poll(() => camera.lost).toBeLessThan(0);
  for (const store of [camera.frames, camera.jpegs!]) expect(store.newest).toBeOneOf([4, 5]);
  for (const sequence of [1, 2, 3, 4]) expect(camera.frames.read(sequence)!.data[0]).toBe(255);
});

test("a camera that truncates every JPEG is decoded leniently", async () => {
  const folder = mkdtempSync(join(tmpdir(), "framekit-jpeg-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "camera.mjpeg");
  writeFileSync(file, Buffer.concat(Array(60).fill(jpeg("white").subarray(0, -100))));
  const mode = { width: 320, height: 240, frameRate: 60, type: "MJPG" };
  const device = { input: ["-re", "-f", "mjpeg", "-framerate", "60", "-i", file], keepJpeg: true };
  const camera = OpenCamera.start(ffmpegOutput(device, mode, "mjpeg"));
  cameras.push(camera);
  await expect.poll(() => camera.frames.read(camera.frames.newest)?.data[0]).toBe(255);
});

test("a frame of another size than requested is dropped, because its scale would be wrong", async () => {
  const folder = mkdtempSync(join(tmpdir(), "framekit-jpeg-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "camera.mjpeg");
  const [white, larger] = [jpeg("white"), jpeg("black", "640x480")];
  writeFileSync(file, Buffer.concat([larger, larger, white, white, larger, white]));
  const mode = { width: 320, height: 240, frameRate: 10, type: "MJPG" };
  const device = { input: ["-re", "-f", "mjpeg", "-framerate", "10", "-i", file], keepJpeg: true };
  const camera = OpenCamera.start(ffmpegOutput(device, mode, "mjpeg"));
  cameras.push(camera);
  await expect.poll(() => camera.lost).toBeLessThan(0);
  expect([camera.frames.newest, camera.jpegs!.newest]).toEqual([3, 3]);
  expect(camera.frames.dropped).toBeGreaterThan(0);
  for (const sequence of [1, 2, 3]) expect(camera.frames.read(sequence)!.data[0]).toBe(255);
});

test("a frame with odd dimensions arrives complete", async () => {
  const input = ["-re", "-f", "lavfi", "-i", "color=red:size=321x241:rate=30,format=gray"];
  const mode = { width: 321, height: 241, frameRate: 30, type: "MJPG" };
  const camera = OpenCamera.start(ffmpegOutput({ input }, mode, "mjpeg"));
  cameras.push(camera);
  const second = await frame(camera, 2);
  expect(second).toMatchObject({ width: 321, height: 241, pixelFormat: "bgra" });
  expect(second!.data).toHaveLength(321 * 241 * 4);
});

test("the camera's original JPEGs are kept alongside the decoded frames", async () => {
  const folder = mkdtempSync(join(tmpdir(), "framekit-jpeg-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "camera.mjpeg");
  const source = ["-f", "lavfi", "-i", "testsrc2=size=640x480:rate=30", "-t", "2"];
  execFileSync("ffmpeg", ["-v", "error", ...source, "-c:v", "mjpeg", "-f", "mjpeg", file]);
  const mode = { width: 640, height: 480, frameRate: 30, type: "MJPG" };
  const device = { input: ["-re", "-f", "mjpeg", "-framerate", "30", "-i", file], keepJpeg: true };
  const camera = OpenCamera.start(ffmpegOutput(device, mode, "mjpeg"));
  cameras.push(camera);
  expect((await frame(camera, 3))?.data).toHaveLength((640 * 480 * 3) / 2);
  await expect.poll(() => camera.jpegs!.newest).toBeGreaterThan(1);
  const jpeg = camera.jpegs!.read(camera.jpegs!.newest)!.data;
  const { info } = await sharp(jpeg).raw().toBuffer({ resolveWithObject: true });
  expect(info).toMatchObject({ width: 640, height: 480 });
  expect([...jpeg.subarray(-2)]).toEqual([0xff, 0xd9]);
});
