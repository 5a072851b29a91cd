import { swapRedBlueRgbaInPlace } from "../pixels/rgba.ts";

// Loading sharp takes about 300 ms, which should delay neither start-up nor the first photo.
const load = () => import("sharp");
setTimeout(() => load().catch(() => {}), 2000).unref();

/**
 * Converts between packed BGRA and JPEG on background threads.
 *
 * sharp expects RGBA. Swapping the channels in place blocks the event loop for a few milliseconds, whereas any of
 * sharp's own operations for it doubles the time of a photo.
 */
export const imageCodec = {
  /** Modifies the pixels while encoding and restores them afterwards. */
  async encodeJpeg(pixels: Uint8Array, width: number, height: number, quality: number): Promise<Uint8Array> {
    const { default: sharp } = await load();
    swapRedBlueRgbaInPlace(pixels, width, height);
    try {
      return await sharp(pixels, { raw: { width, height, channels: 4 } })
        .removeAlpha()
        // Chroma subsampling would remove a quarter of the red from a capillary that is one pixel wide. Optimized
        // Huffman tables would save a few per cent of the file for twice the time.
        .jpeg({ quality, optimiseCoding: false, chromaSubsampling: "4:4:4" })
        .toBuffer();
    } finally {
      swapRedBlueRgbaInPlace(pixels, width, height);
    }
  },

  /** Rejects a picture of more than `maxPixels` before decoding it. */
  async decodeJpeg(
    jpeg: Uint8Array,
    maxPixels?: number,
  ): Promise<{ width: number; height: number; pixels: Uint8Array }> {
    const { default: sharp } = await load();
    const { data: pixels, info } = await sharp(jpeg, maxPixels ? { limitInputPixels: maxPixels } : {})
      .toColourspace("srgb")
      .ensureAlpha()
      .raw()
      .toBuffer({ resolveWithObject: true });
    const { width, height } = info;
    swapRedBlueRgbaInPlace(pixels, width, height);
    return { width, height, pixels };
  },
};
