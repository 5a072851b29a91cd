import type { Transferable } from "node:worker_threads";
import type { ImageCodec } from "../api.ts";

/** Encodes packed BGRA pixels, which must not change until the promise settles. */
export async function encodeJpegFromBgra(
  codec: ImageCodec,
  pixels: Uint8Array,
  width: number,
  height: number,
  quality: number,
): Promise<Uint8Array> {
  if (pixels.length !== width * height * 4)
    throw new RangeError(
      `${width} x ${height} pixels take ${width * height * 4} bytes, not ${pixels.length}`,
    );
  const jpeg = await codec.encodeJpeg(pixels, width, height, quality);
  if (jpeg.length === 0) throw new Error("The image codec returned an empty JPEG");
  return jpeg;
}

/** A request from the capture worker to the main thread. */
export interface JpegEncodeRequest {
  type: "encode-jpeg";
  id: number;
  requestId: number;
  width: number;
  height: number;
  quality: number;
  data: Uint8Array;
}

export type JpegEncodeResult = {
  type: "encode-jpeg-result";
  id: number;
  requestId: number;
  /** The request's pixels, unchanged: the worker reuses their buffer, or encodes them itself after a failure. */
  pixels: Uint8Array;
} & ({ ok: true; data: Uint8Array } | { ok: false; error: string });

/** Responds to a request of the capture worker. Never rejects; `onLost` is called if no response can be posted. */
export async function fulfillCaptureWorkerJpegEncode(
  worker: { postMessage(message: JpegEncodeResult, transfer: readonly Transferable[]): void },
  request: JpegEncodeRequest,
  encode: (pixels: Uint8Array, width: number, height: number, quality: number) => Promise<Uint8Array>,
  onLost: (error: unknown) => void,
): Promise<void> {
  const { id, requestId, width, height, quality, data: pixels } = request;
  const answer = { type: "encode-jpeg-result", id, requestId, pixels } as const;
  try {
    // The codec's native buffer cannot be transferred to another thread, so the small JPEG is copied.
    const data = new Uint8Array(await encode(pixels, width, height, quality));
    worker.postMessage({ ...answer, ok: true, data }, [data.buffer, pixels.buffer as ArrayBuffer]);
  } catch (failure) {
    const error = failure instanceof Error ? failure.message : String(failure);
    try {
      worker.postMessage({ ...answer, ok: false, error }, [pixels.buffer as ArrayBuffer]);
    } catch (lost) {
      onLost(lost);
    }
  }
}
