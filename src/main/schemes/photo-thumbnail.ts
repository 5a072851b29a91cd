import { readFile } from "node:fs/promises";

/** Covers the largest card on a screen with twice as fine pixels. */
const SIZE = { width: 320, height: 240, fit: "outside", withoutEnlargement: true } as const;

/** A small picture of a photo: a list of hundreds of whole ones would scroll by jerks. */
export async function photoThumbnail(path: string) {
  const { default: sharp } = await import("sharp");
  // Not by its path: the library would keep the file open, and Windows lets nobody replace it then.
  return sharp(await readFile(path))
    .autoOrient()
    .resize(SIZE)
    .jpeg()
    .toBuffer();
}
