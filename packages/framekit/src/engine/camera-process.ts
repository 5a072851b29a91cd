import { type ChildProcess, spawn } from "node:child_process";
import { type PixelFormat, RESULT_BUSY, RESULT_IO, RESULT_NO_DEVICE } from "../api.ts";
import type { CameraSignal } from "../capture/camera-signal.ts";
import { captureTimeMs, type FrameStore } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import { readJpegSize } from "../jpeg/segments.ts";
import { readPictures } from "./read-pictures.ts";

const END_OF_JPEG = Buffer.of(0xff, 0xd9);
/** Corrupt frames are dropped. If most of this many first frames are corrupt, decoding becomes lenient. */
const FIRST_PICTURES = 30;

/** The value of ffmpeg's `-err_detect` that drops corrupt frames. */
export const STRICT_DECODING = "explode";

/** The same arguments with lenient decoding, for a camera whose frames are all slightly corrupt. */
const lenientArgs = (args: string[]) => args.map((arg) => (arg === STRICT_DECODING ? "ignore_err" : arg));

/** A child process that owns the device and writes raw frames to stdout, in the format that `readPictures` parses. */
export interface CameraProcess {
  kind: "process";
  command: string;
  args: string[];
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
  const { width, height, pixelFormat } = source;
  const { dataSize } = frameLayout(pixelFormat, width, height);
  let stopped = false;
  let lenient = false;
  let child = open();

  function open(): ChildProcess {
    const strict = !lenient;
    const program = spawn(source.command, strict ? source.args : lenientArgs(source.args), {
      stdio: ["ignore", "pipe", "pipe", jpegs ? "pipe" : "ignore"],
      windowsHide: true,
    });
    let log = "";
    let timestampMs = 0;

    const readFrames = readPictures(
      (length) => {
        // Raw frames have no timestamp. The arrival of their first bytes is closest to the exposure.
        timestampMs = captureTimeMs();
        if (length === dataSize) return frames.claim();
        // A driver may choose another size than requested. Such frames would have a wrong scale.
        frames.drop(RESULT_IO);
        return undefined;
      },
      () => frames.publish({ width, height, pixelFormat, timestampMs }, dataSize),
    );
    program.stdout!.on("data", (chunk: Buffer) => {
      signal.running();
      readFrames(chunk);
    });
    if (jpegs) {
      let pictures = 0;
      const readJpegs = readPictures(
        (length) => {
          const decoded = frames.newest + frames.dropped;
          if (++pictures === FIRST_PICTURES && strict && decoded < pictures / 2) {
            lenient = true;
            program.kill("SIGKILL");
          }
          return length <= jpegs.frameBytes ? jpegs.claim() : undefined;
        },
        (jpeg) => {
          const size = readJpegSize(jpeg);
          // A JPEG without an end-of-image marker was truncated in transit.
          const isWhole = Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.length).includes(END_OF_JPEG);
          if (isWhole && size?.width === width && size.height === height)
            jpegs.publish({ width, height, pixelFormat, timestampMs: captureTimeMs() }, jpeg.length);
        },
      );
      program.stdio[3]!.on("data", readJpegs);
    }
    program.stderr!.setEncoding("utf8").on("data", (text: string) => {
      log = (log + text).slice(-4000);
      // The device has been opened in this mode, although the first frame may take a while.
      if (log.includes("Input #0")) signal.running();
    });
    program.on("error", (error) => signal.ended(RESULT_IO, error.message));
    program.on("close", (_code, killedBy) => {
      if (stopped) signal.ended(0);
      else if (strict && lenient) child = open();
      else if (killedBy) signal.ended(RESULT_IO, `The camera's process was ended by ${killedBy}`);
      else signal.ended(failureCode(log), lastError(log));
    });
    return program;
  }

  return () => {
    stopped = true;
    // There is nothing to flush, and ffmpeg ignores other signals while it waits for a silent device.
    child.kill("SIGKILL");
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
