import sharp from "sharp";
import { swapRedBlueRgbaInPlace } from "../pixels/rgba.ts";

type Rows = [[number, number, number], [number, number, number], [number, number, number]];
const SWAP_RED_BLUE: Rows = [
  [0, 0, 1],
  [0, 1, 0],
  [1, 0, 0],
];

/** Turns pictures into JPEG and back on threads of its own: the caller's loop goes on meanwhile. */
export const imageCodec = {
  encodeJpeg(pixels: Uint8Array, width: number, height: number, quality: number): Promise<Uint8Array> {
    // Swapping here takes a tenth of what the library needs for it.
    const rgba = new Uint8Array(pixels);
    swapRedBlueRgbaInPlace(rgba, width, height);
    return sharp(rgba, { raw: { width, height, channels: 4 } })
      .removeAlpha()
      .jpeg({
        quality,
        // Capillaries differ from the skin in colour more than in brightness: good photos keep it in full.
        chromaSubsampling: quality >= 90 ? "4:4:4" : "4:2:0",
        // Saves a few per cent of the file for twice the time.
        optimiseCoding: false,
      })
      .toBuffer();
  },

  /** Packed BGRA, alpha 255. */
  async decodeJpeg(jpeg: Uint8Array): Promise<{ width: number; height: number; pixels: Uint8Array }> {
    const { data, info } = await sharp(jpeg)
      .toColourspace("srgb")
      .recomb(SWAP_RED_BLUE)
      .ensureAlpha()
      .raw()
      .toBuffer({ resolveWithObject: true });
    return { width: info.width, height: info.height, pixels: data };
  },
};
