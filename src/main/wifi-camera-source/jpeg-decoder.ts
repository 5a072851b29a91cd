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

/** Read from the header, because a small file can decode to hundreds of megabytes. 0 if the header is invalid. */
function pixelCount(jpeg: Uint8Array): number {
  const size = readJpegSize(jpeg);
  return size && validSize(size.width, size.height) ? size.width * size.height : 0;
}

export async function decodeWifiJpeg(jpeg: Uint8Array): Promise<DecodedJpeg> {
  const pixels = pixelCount(jpeg);
  if (pixels === 0) throw new Error(INVALID_JPEG);
  return imageCodec.decodeJpeg(jpeg, pixels).catch((cause) => {
    throw new Error(INVALID_JPEG, { cause });
  });
}

/** Decodes the JPEGs of one stream in parallel and delivers them in order. */
export class JpegDecoder {
  readonly #countDamaged: () => void;
  #delivered = Promise.resolve();
  #pending = 0;
  #pendingBytes = 0;
  #closed = false;

  /** `countDamaged` is called for each frame that cannot be decoded. The frames after it do not depend on it. */
  constructor(countDamaged: () => void) {
    this.#countDamaged = countDamaged;
  }

  /** Returns false if the frame was dropped because too many are pending. */
  offer(jpeg: Uint8Array, recording: boolean, deliver: (picture: DecodedJpeg) => void): boolean {
    const bytes = jpeg.length + pixelCount(jpeg) * 4;
    const isFull =
      this.#pending >= wifiDecoderQueueLimit(recording) || this.#pendingBytes + bytes > MAX_PENDING_BYTES;
    if (this.#pending > 0 && isFull) return false;
    this.#pending += 1;
    this.#pendingBytes += bytes;
    const decoding = decodeWifiJpeg(jpeg);
    this.#delivered = Promise.allSettled([this.#delivered, decoding]).then(([, picture]) => {
      this.#pending -= 1;
      this.#pendingBytes -= bytes;
      if (this.#closed) return;
      if (picture.status === "fulfilled") deliver(picture.value);
      else this.#countDamaged();
    });
    return true;
  }

  /** Pending frames are discarded. */
  close(): void {
    this.#closed = true;
  }
}
