import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { imageCodec } from "@quillon/framekit";
import sharp from "sharp";
import { JPEG_QUALITY } from "../src/main/capture/worker/capture-job.ts";
import { ALL_FEATURES_SHOWN } from "./all-features.ts";
import { figure, median, ratio, timed, title } from "./figures.ts";
import { connectMjpegCamera, makeJpeg } from "./mjpeg-camera.ts";
import { startProgram } from "./program.ts";

const PHOTOS = 25;
const BURST_WAIT_MS = 64;
const REOPENED = 500;

const camera = connectMjpegCamera(makeJpeg());
const { page, home, answer, stop } = await startProgram(camera.options);

function takePhoto() {
  return page.evaluate(async () => {
    const start = performance.now();
    const response = await OrbelleDesktopAPI.capturePhoto({ finger: "L2", fingerSector: "A" });
    if (!response.ok) throw new Error(response.error);
    return { path: response.data!.path, time: performance.now() - start };
  });
}

try {
  await page.waitForSelector(ALL_FEATURES_SHOWN);
  const { path } = await takePhoto();
  const jpeg = readFileSync(path);
  const { pixels, width, height } = await imageCodec.decodeJpeg(jpeg);
  const encodeAndWrite = async () => {
    const encoded = await imageCodec.encodeJpeg(pixels, width, height, JPEG_QUALITY);
    writeFileSync(join(home, "bare.jpeg"), encoded, { flush: true });
  };

  title(
    `A photo of a JPEG camera, 1920x1080 (median of ${PHOTOS}, without the burst's ${BURST_WAIT_MS} ms of waiting)`,
  );
  const photos: number[] = [];
  const bare: number[] = [];
  // In turns, so that a busy computer treats both alike.
  for (let i = 0; i < PHOTOS; i++) {
    photos.push((await takePhoto()).time - BURST_WAIT_MS);
    bare.push(await timed(encodeAndWrite));
  }
  ratio(
    "from the page's request to the file",
    median(photos),
    median(bare),
    "encoding and writing alone",
    1.3,
  );

  title(`A folder with ${REOPENED} such photos opened again`);
  const folder = join(home, "old-session");
  mkdirSync(folder);
  const files = Array.from({ length: REOPENED }, (_, i) => join(folder, `L2_A_${i}.jpeg`));
  // Flushed like real photos; otherwise the program's next flush would wait for all of them.
  for (const file of files) writeFileSync(file, jpeg, { flush: true });
  const decoding = await timed(() => Promise.all(files.map(() => sharp(jpeg).resize(64).raw().toBuffer())));
  answer({ paths: [folder] });
  const reopening = await timed(async () => {
    // Only the count leaves the page, because Playwright would take 150 ms to copy the records.
    const count = await page.evaluate(async () => {
      const response = await OrbelleDesktopAPI.openExistingSessionFolder();
      return response.ok && response.data?.captures.length;
    });
    if (count !== REOPENED) throw new Error("The folder did not open");
  });
  figure(
    "until the page has the list",
    reopening,
    "ms",
    `at most 1500; decoding alone ${decoding.toFixed(0)}`,
    1500,
  );
} finally {
  await stop();
  camera.disconnect();
}
