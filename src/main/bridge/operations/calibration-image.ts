/*
 * Lets the user pick an image in a file dialog, copies it into the temporary folder and answers
 * with the path of the copy. For a JPEG, the answer also carries the focus position from the EXIF
 * data. A cancelled dialog gives null for both.
 */
import { copyFile, readFile } from "node:fs/promises";
import { extname, join, resolve } from "node:path";
import type { Shell } from "@vistrel/shell";
import type { Answer, LanguageCode } from "../../../shared/contract/index.ts";
import { readExifCaptureMetadata } from "../../capture/metadata/exif-utils.ts";
import { mainText } from "../../foundation/texts/index.ts";

export async function pickCalibrationImage(
  shell: Shell,
  language: LanguageCode,
): Promise<Answer<"calibration:pick-image">> {
  const path = await shell.dialogs.openFile({
    title: mainText(language, "calibrationPickImageTitle"),
    filters: [
      {
        name: mainText(language, "calibrationPickImagesFilter"),
        extensions: ["jpg", "jpeg", "png", "gif", "tif", "tiff", "bmp", "webp"],
      },
    ],
  });
  return path ? copyPickedImage(resolve(path), shell.folders.temporary) : { path: null, focusPosition: null };
}

/** The app scheme serves only a few folders, so the image is copied into one of them. */
async function copyPickedImage(source: string, temporaryFolder: string) {
  const extension = extname(source) || ".jpg";
  // The process id and the time in milliseconds keep the copy apart from those of earlier picks.
  const copy = join(temporaryFolder, `vistrel-calibration-picked-${process.pid}-${Date.now()}${extension}`);
  await copyFile(source, copy);
  return { path: copy, focusPosition: await readFocusPosition(source, extension) };
}

async function readFocusPosition(path: string, extension: string): Promise<number | null> {
  if (!/^\.jpe?g$/i.test(extension)) return null;
  // A file that cannot be read or parsed here is still a picked image, so it loses only its focus
  // position.
  try {
    const { focusPosition } = readExifCaptureMetadata(await readFile(path));
    return Number.isFinite(focusPosition) ? focusPosition! : null;
  } catch {
    return null;
  }
}
