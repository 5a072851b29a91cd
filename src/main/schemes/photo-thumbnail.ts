import { readFile } from "node:fs/promises";

/** Covers the largest card at a device pixel ratio of 2. */
const SIZE = { width: 320, height: 240, fit: "outside", withoutEnlargement: true } as const;

/** Creates a thumbnail: a list of hundreds of full-size photos would not scroll smoothly. */
export async function photoThumbnail(path: string) {
  const { default: sharp } = await import("sharp");
  // Pass a buffer: given a path, sharp keeps the file open, which blocks replacing the file on Windows.
  return sharp(await readFile(path))
    .autoOrient()
    .resize(SIZE)
    .jpeg()
    .toBuffer();
}
