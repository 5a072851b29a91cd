import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import type { CameraApp } from "../camera/camera-host.ts";
import { CalibrationImages } from "./calibration-images.ts";

test("only the latest image is kept, in a private folder, and a TIFF becomes a JPEG", async () => {
  const temporary = mkdtempSync(join(tmpdir(), "images-"));
  onTestFinished(() => rmSync(temporary, { recursive: true }));
  const images = new CalibrationImages({ folders: { temporary } } as CameraApp);
  const describe = (path: string) => sharp(readFileSync(path)).metadata();

  const frame = await images.writeFrame({
    width: 4,
    height: 3,
    bytesPerRow: 12,
    pixelFormat: "rgb",
    data: new Uint8Array(36),
  });
  expect(await describe(frame)).toMatchObject({ format: "jpeg", width: 4, height: 3 });
  const folder = dirname(frame);
  expect(statSync(folder).mode & 0o777).toBe(0o700);

  const scan = join(temporary, "ruler.TIF");
  await sharp({ create: { width: 8, height: 6, channels: 3, background: "red" } })
    .tiff()
    .toFile(scan);
  const { path } = await images.copyPickedImage(scan);
  expect(await describe(path!)).toMatchObject({ format: "jpeg", width: 8, height: 6 });
  expect(readdirSync(folder)).toEqual([basename(path!)]);
  images.discard();
  expect(readdirSync(folder)).toEqual([]);
});
