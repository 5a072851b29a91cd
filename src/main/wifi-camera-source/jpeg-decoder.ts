import { imageCodec } from "@quillon/framekit";
import { readJpegSize } from "@quillon/framekit/jpeg-segments";
import { wifiDecoderQueueLimit } from "../../shared/contract/wifi-decoder.ts";
import { validSize } from "./wifi-camera-info.ts";

const INVALID_JPEG = "Invalid Wi-Fi JPEG dimensions";
/** The limit for the compressed and decoded bytes of all pending frames. A single frame may exceed it. */
const MAX_PENDING_BYTES = 128 * 1024 * 1024;

export interface DecodedJpeg {
  width: number;
  height: number;
  /** BGRA. */
  pixels: Uint8Array;
}

/** Read from the header, because a small file can decode to hundreds of megabytes. */
function pixelCount(jpeg: Uint8Array): number {
  const size = readJpegSize(jpeg);
  if (!size || !validSize(size.width, size.height)) throw new Error(INVALID_JPEG);
  return size.width * size.height;
}

export async function decodeWifiJpeg(jpeg: Uint8Array): Promise<DecodedJpeg> {
  return imageCodec.decodeJpeg(jpeg, pixelCount(jpeg)).catch((cause) => {
    throw new Error(INVALID_JPEG, { cause });
  });
}

/** Decodes the JPEGs of one stream in parallel and delivers them in order. */
export class JpegDecoder {
  readonly #fail: (error: unknown) => void;
  #delivered = Promise.resolve();
  #pending = 0;
  #pendingBytes = 0;
  #closed = false;

  constructor(fail: (error: unknown) => void) {
    this.#fail = fail;
  }

  /** Returns false if the frame was dropped because too many are pending. Throws if its header is invalid. */
  offer(jpeg: Uint8Array, recording: boolean, deliver: (picture: DecodedJpeg) => void): boolean {
    const bytes = jpeg.length + pixelCount(jpeg) * 4;
    const isFull =
      this.#pending >= wifiDecoderQueueLimit(recording) || this.#pendingBytes + bytes > MAX_PENDING_BYTES;
    if (this.#pending > 0 && isFull) return false;
    this.#pending += 1;
    this.#pendingBytes += bytes;
    const decoding = decodeWifiJpeg(jpeg);
    this.#delivered = Promise.allSettled([this.#delivered, decoding]).then(async () => {
      this.#pending -= 1;
      this.#pendingBytes -= bytes;
      try {
        const picture = await decoding;
        if (!this.#closed) deliver(picture);
      } catch (error) {
        if (!this.#closed) this.#fail(error);
      }
    });
    return true;
  }

  /** Pending frames are discarded. */
  close(): void {
    this.#closed = true;
  }
}
