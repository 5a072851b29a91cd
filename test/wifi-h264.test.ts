// The whole program with a camera that sends nothing but ffmpeg's H.264 stream.
import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { promisify } from "node:util";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, startProgram } from "./program.ts";
import { currentSession, takePhoto, unwrap, waitForLivePicture } from "./steps.ts";

/** Pairs of B-frames, and no colour tags. */
const STREAM =
  "-v error -re -f lavfi -i color=0xAA3C46:size=640x360:rate=20 -pix_fmt yuv420p -c:v libx264 -preset ultrafast " +
  "-bf 2 -x264-params b-adapt=0:keyint=20:rc-lookahead=0:sync-lookahead=0 -flush_packets 1 -f h264 -";

/** Started once: on a busy machine, the program would not wait for an encoder that starts with the connection. */
const encoder = spawn("ffmpeg", STREAM.split(" "), { stdio: ["ignore", "pipe", "ignore"] });
const viewers = new Set<Socket>();
encoder.stdout.on("data", (chunk) => {
  for (const viewer of viewers) viewer.write(chunk);
});
const camera = createServer((socket) => {
  viewers.add(socket);
  socket.on("error", () => {}).on("close", () => viewers.delete(socket));
});
/** Closes every connection, as a device without a web server does. */
const noWebServer = createServer((socket) => socket.destroy());

async function listen(server: Server): Promise<number> {
  await once(server.listen(0, "127.0.0.1"), "listening");
  return (server.address() as AddressInfo).port;
}

const COLOUR = [170, 60, 70];

let program: Program;

beforeAll(async () => {
  const ports = { http: await listen(noWebServer), h264: await listen(camera) };
  program = await startProgram({
    env: { FRAMEKIT_SIMULATION: JSON.stringify({ wifi: [{ ports }] }) },
    settings: { autoAdvancePhotos: false, captureReviewSeconds: 0, includeWifiCameras: true },
  });
});

afterAll(async () => {
  await program?.stop();
  encoder.kill("SIGKILL");
  camera.close();
  noWebServer.close();
});

test("a photo has the stream's colour, and a video's frames keep their distances", async () => {
  const { page } = program;
  await waitForLivePicture(page);
  const photo = await takePhoto(page);
  const { channels } = await sharp(photo.path).stats();
  const differences = COLOUR.map((value, index) => Math.abs(channels[index]!.mean - value));
  expect(Math.max(...differences)).toBeLessThan(4);

  const status = async () => unwrap(await page.evaluate(() => OrbelleDesktopAPI.getVideoRecordingStatus()));
  await page.locator("#videoRecordingButton").click();
  await expect.poll(async () => (await status()).framesWritten).toBeGreaterThan(40);
  await page.locator("#videoRecordingButton").click();
  const captures = async () => (await currentSession(page)).captures;
  await expect.poll(captures).toHaveLength(2);
  const { path } = (await captures())[1]!;
  const probe = ["-v", "error", "-show_entries", "packet=duration", "-of", "csv=p=0", path];
  const durations = (await promisify(execFile)("ffprobe", probe)).stdout
    .trim()
    .split("\n")
    .map(Number.parseFloat);
  // Frames that arrive together are a microsecond apart. The recorder gives less only to times that run backwards.
  expect(Math.min(...durations)).toBeGreaterThanOrEqual(10);
});
