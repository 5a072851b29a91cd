// The thread that turns photos into files, away from the main loop.
import { isMainThread, parentPort } from "node:worker_threads";
import {
  encodeJpegFromBgra,
  imageCodec,
  type JpegEncodeRequest,
  type JpegEncodeResult,
} from "@quillon/framekit";
import { freeBuffers } from "../../foundation/free-buffers.ts";
import {
  type CaptureJob,
  type CaptureJobResult,
  type CaptureWriteStarted,
  JPEG_QUALITY,
} from "./capture-job.ts";
import { processCapture } from "./process-capture.ts";

if (isMainThread || !parentPort) throw new Error("capture-worker must run in worker thread");
const port = parentPort;

/**
 * Several encodes can wait at once, because the message handler does not wait for one job before
 * it takes the next.
 */
const pendingJpegEncodes = new Map<number, (result: JpegEncodeResult) => void>();
let nextJpegEncodeRequestId = 0;
/** The pixels of the last encoded photo. Detached, and thus empty, while the main process encodes from them. */
let sparePixels: Uint8Array<ArrayBuffer> | undefined;

// Must stay free to run while a job is under way: `answer` waits for an encode result that arrives
// through this same handler.
port.on("message", (message: CaptureJob | JpegEncodeResult) => {
  if (!("type" in message)) return void answer(message);
  pendingJpegEncodes.get(message.requestId)?.(message);
  pendingJpegEncodes.delete(message.requestId);
});

/**
 * Turns each outcome into one result message; a failure travels as strings, not as a rejection.
 */
async function answer(job: CaptureJob): Promise<void> {
  let result: CaptureJobResult;
  try {
    const capture = await processCapture(
      job,
      (bgra, width, height) => encodeJpeg(job.id, bgra, width, height),
      sparePixels,
      (targetPath) =>
        port.postMessage({ type: "write-started", id: job.id, targetPath } satisfies CaptureWriteStarted),
    );
    result = { id: job.id, ok: true, capture };
  } catch (error) {
    // `Object` makes even a thrown null or undefined safe to destructure. A thrown null has no
    // message, so the error text becomes "null".
    const { message, code, path, syscall } = Object(error);
    result = {
      id: job.id,
      ok: false,
      error: textOf(message) || String(error),
      errorCode: textOf(code),
      errorPath: textOf(path),
      errorSyscall: textOf(syscall),
    };
  }
  // Posted before the buffers are freed, so the main process need not wait for that.
  port.postMessage(result);
  freeBuffers(...job.candidates.flatMap(({ frame, scoringFrame }) => [frame.data, scoringFrame.data]));
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");

/** Lets the main process encode, where the shell's codec is; without it the thread does so itself. */
async function encodeJpeg(id: number, bgra: Uint8Array, width: number, height: number): Promise<Uint8Array> {
  const requestId = ++nextJpegEncodeRequestId;
  const request: JpegEncodeRequest = {
    type: "encode-jpeg",
    id,
    requestId,
    width,
    height,
    quality: JPEG_QUALITY,
    data: bgra,
  };
  const result = await new Promise<JpegEncodeResult>((resolve) => {
    pendingJpegEncodes.set(requestId, resolve);
    // The transfer detaches `bgra` in this thread. From here on the pixels can be reached only
    // through the result, which brings them back even when encoding failed.
    port.postMessage(request, [bgra.buffer as ArrayBuffer]);
  });
  if (!result.ok) return encodeJpegFromBgra(imageCodec, result.pixels, width, height, JPEG_QUALITY);
  // Handed to the next processCapture as a buffer that it may overwrite.
  sparePixels = result.pixels as Uint8Array<ArrayBuffer>;
  return result.data;
}
