import { packBgraAsRgb, swapRedBlueRgbaInPlace } from "../pixels/rgba.ts";

// Loading sharp takes about 300 ms, which should delay neither start-up nor the first photo.
const load = () => import("sharp");
setTimeout(() => load().catch(() => {}), 2000).unref();

/** The encoder's input buffer, while no encoding uses it. */
let spareRgb: Uint8Array | undefined;

/**
 * Encodes and decodes JPEG on the thread pool. Pixels are packed BGRA.
 *
 * sharp takes RGB. Reordering the channels here takes a few milliseconds; in sharp it doubles the encoding time.
 */
export const imageCodec = {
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
