import { swapRedBlueRgbaInPlace } from "../pixels/rgba.ts";

// Loading the library takes a third of a second. Neither the program's start nor the first photo should wait for it.
const load = () => import("sharp");
setTimeout(() => load().catch(() => {}), 2000).unref();

/**
 * Turns packed BGRA pictures into JPEG and back on threads of its own: the caller's loop goes on meanwhile.
 *
 * The library behind it takes red first. Turning the colours round in place costs the loop a few milliseconds; any
 * step the library has for it doubles the time of a photo.
 */
export const imageCodec = {
  /** Borrows the pixels until the JPEG is there; then they are as they were. */
  async encodeJpeg(pixels: Uint8Array, width: number, height: number, quality: number): Promise<Uint8Array> {
    const { default: sharp } = await load();
    swapRedBlueRgbaInPlace(pixels, width, height);
    try {
      return await sharp(pixels, { raw: { width, height, channels: 4 } })
        .removeAlpha()
        // Colours at half the size would take a quarter of the red from a capillary that is one pixel wide.
        // Smaller tables would save a few per cent of the file for twice the time.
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
