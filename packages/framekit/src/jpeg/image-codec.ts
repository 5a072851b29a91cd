import { packBgraAsRgb, swapRedBlueRgbaInPlace } from "../pixels/rgba.ts";

const load = () => import("sharp");

/** The encoder's input buffer, while no encoding uses it. */
let spareRgb: Uint8Array | undefined;

/**
 * Encodes and decodes JPEG on the thread pool. Pixels are packed BGRA.
 *
 * sharp takes RGB. Reordering the channels here takes a few milliseconds; in sharp it doubles the encoding time.
 */
export const imageCodec = {
  /** Loads sharp, which blocks the event loop for about 100 ms. Otherwise the first use does. */
  async preload(): Promise<void> {
    await load();
  },

  /** The pixels must not change until the promise settles. */
  async encodeJpeg(pixels: Uint8Array, width: number, height: number, quality: number): Promise<Uint8Array> {
    const { default: sharp } = await load();
    const size = width * height * 3;
    const rgb = spareRgb?.length === size ? spareRgb : new Uint8Array(size);
    spareRgb = undefined;
    packBgraAsRgb(pixels, rgb);
    const jpeg = await sharp(rgb, { raw: { width, height, channels: 3 } })
      // Chroma subsampling would take a quarter of the red from a capillary that is one pixel wide.
      // Optimised Huffman tables would save a few per cent of the file for twice the time.
      .jpeg({ quality, optimiseCoding: false, chromaSubsampling: "4:4:4" })
      .toBuffer();
    spareRgb = rgb;
    return jpeg;
  },

  /** Rejects a picture of more than `maxPixels` before decoding it. The pixels are turned as viewers show the JPEG. */
  async decodeJpeg(
    jpeg: Uint8Array,
    maxPixels?: number,
  ): Promise<{ width: number; height: number; pixels: Uint8Array }> {
    const { default: sharp } = await load();
    const { data: pixels, info } = await sharp(jpeg, maxPixels ? { limitInputPixels: maxPixels } : {})
      .autoOrient()
      .toColourspace("srgb")
      .ensureAlpha()
      .raw()
      .toBuffer({ resolveWithObject: true });
    const { width, height } = info;
    swapRedBlueRgbaInPlace(pixels, width, height);
    return { width, height, pixels };
  },
};
