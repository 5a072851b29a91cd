import { spawn } from "node:child_process";
import { type PixelFormat, RESULT_BUSY, RESULT_IO, RESULT_NO_DEVICE } from "../api.ts";
import type { CameraSignal } from "../capture/camera-signal.ts";
import { captureTimeMs, type FrameStore } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import { NewestJpegDecoder, type PictureSource } from "./newest-jpeg-decoder.ts";
import { readPictures } from "./read-pictures.ts";

const END_OF_JPEG = Buffer.of(0xff, 0xd9);

/** A child process that owns the device and writes frames to stdout, in the format that `readPictures` parses. */
export interface CameraProcess {
  kind: "process";
  command: string;
  args: string[];
  /** For a camera whose frames are JPEGs: the arguments of the `NewestJpegDecoder`. */
  decoderArgs?: string[];
  width: number;
  height: number;
  pixelFormat: PixelFormat;
}

/** Copies the child process's frames into the frame store. Returns a function that stops the process. */
export function runCameraProcess(
  source: CameraProcess,
  frames: FrameStore,
  signal: CameraSignal,
  jpegs?: FrameStore,
): () => void {
  const { width, height, pixelFormat, decoderArgs } = source;
  const { dataSize } = frameLayout(pixelFormat, width, height);
  let stopped = false;
  let log = "";
  let decoderFailure = "";

  /** Called once the JPEG is decoded, so that a photo is never a damaged JPEG that the live picture leaves out. */
  const keepJpeg = (jpeg: Uint8Array, timestampMs: number) => {
    // Lenient decoding accepts truncated JPEGs, which have no end-of-image marker.
    if (!jpegs || !Buffer.from(jpeg.buffer).includes(END_OF_JPEG)) return;
    jpegs.claim().set(jpeg);
    jpegs.publish({ width, height, pixelFormat, timestampMs }, jpeg.length);
  };

  /** `takeSource` is called when the first bytes of a frame arrive. */
  const rawFrameReader = (takeSource: () => PictureSource) => {
    let picture: PictureSource;
    return readPictures(
      (length) => {
        picture = takeSource();
        if (length === dataSize) return frames.claim();
        // A driver may choose another size than requested. Such frames would have a wrong scale.
        frames.drop(RESULT_IO);
        return undefined;
      },
      () => {
        const { jpeg, timestampMs } = picture;
        if (jpeg) keepJpeg(jpeg, timestampMs);
        frames.publish({ width, height, pixelFormat, timestampMs }, dataSize);
      },
    );
  };

  const jpegReader = (decoder: NewestJpegDecoder) => {
    let timestampMs = 0;
    return readPictures(
      (length) => {
        timestampMs = captureTimeMs();
        // A JPEG is never larger than its decoded frame.
        return length <= dataSize ? Buffer.allocUnsafeSlow(length) : undefined;
      },
      (jpeg) => decoder.decode(jpeg, timestampMs),
    );
  };

  const program = spawn(source.command, source.args, {
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  const decoder =
    decoderArgs &&
    new NewestJpegDecoder({
      args: decoderArgs,
      openOutput: rawFrameReader,
      onEnd(reason) {
        decoderFailure = `The JPEG decoder ended: ${reason}`;
        program.kill("SIGKILL");
      },
    });
  // Frames have no timestamp. The arrival of their first bytes is closest to the exposure.
  const read = decoder ? jpegReader(decoder) : rawFrameReader(() => ({ timestampMs: captureTimeMs() }));
  program.stdout.on("data", (chunk: Buffer) => {
    signal.running();
    read(chunk);
  });
  program.stderr.setEncoding("utf8").on("data", (text: string) => {
    log = (log + text).slice(-4000);
    // The device has been opened in this mode, although the first frame may take a while.
    if (log.includes("Input #0")) signal.running();
  });
  program.on("error", (error) => signal.ended(RESULT_IO, error.message));
  program.on("close", (_code, killedBy) => {
    decoder?.stop();
    if (stopped) signal.ended(0);
    else if (killedBy)
      signal.ended(RESULT_IO, decoderFailure || `The camera's process was ended by ${killedBy}`);
    else signal.ended(failureCode(log), lastError(log));
  });

  return () => {
    stopped = true;
    // There is nothing to flush, and ffmpeg ignores other signals while it waits for a silent device.
    program.kill("SIGKILL");
  };
}

function failureCode(log: string): number {
  if (/busy|in use by another|already in use/i.test(log)) return RESULT_BUSY;
  if (/no such (device|file)|could not find|input\/output error/i.test(log)) return RESULT_NO_DEVICE;
  return RESULT_IO;
}

/** The last error in the log: an ffmpeg line of error level, or any other output, such as "command not found". */
function lastError(log: string): string {
  const line = log.split("\n").findLast((text) => text.trim() && !/\[(info|warning)\] /.test(text)) ?? "";
  return line.replace(/^.*\[(error|fatal)\] /, "");
}
