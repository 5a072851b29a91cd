import { type ChildProcess, spawn } from "node:child_process";
import { type PixelFormat, RESULT_BUSY, RESULT_IO, RESULT_NO_DEVICE } from "../api.ts";
import type { CameraSignal } from "../capture/camera-signal.ts";
import { captureTimeMs, type FrameStore } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import { readJpegSize } from "../jpeg/segments.ts";
import { lenientArgs } from "./ffmpeg.ts";
import { readPictures } from "./read-pictures.ts";

const END_OF_JPEG = Buffer.of(0xff, 0xd9);
/** A broken picture is left out. Where most of the first ones are, the camera makes no better ones. */
const FIRST_PICTURES = 30;

/** A program that owns the device and writes raw frames to its standard output, as `readPictures` takes them. */
export interface CameraProcess {
  kind: "process";
  command: string;
  args: string[];
  width: number;
  height: number;
  pixelFormat: PixelFormat;
}

/** Reads the program's frames into the shared ones; returns its stop. */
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
        // Raw frames carry no time. Their first bytes follow the exposure more closely than their last.
        timestampMs = captureTimeMs();
        if (length === dataSize) return frames.claim();
        // A driver may choose another size than it was asked for. Its pictures would have a wrong scale.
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
          // Without the mark of its end the picture broke off on the way.
          const isWhole = Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.length).includes(END_OF_JPEG);
          if (isWhole && size?.width === width && size.height === height)
            jpegs.publish({ width, height, pixelFormat, timestampMs: captureTimeMs() }, jpeg.length);
        },
      );
      program.stdio[3]!.on("data", readJpegs);
    }
    program.stderr!.setEncoding("utf8").on("data", (text: string) => {
      log = (log + text).slice(-4000);
      // The device has been opened in this mode, though a camera may be silent for a while yet.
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
    // There is nothing to finish, and a program that waits for a silent device hears nothing else.
    child.kill("SIGKILL");
  };
}

function failureCode(log: string): number {
  if (/busy|in use by another|already in use/i.test(log)) return RESULT_BUSY;
  if (/no such (device|file)|could not find|input\/output error/i.test(log)) return RESULT_NO_DEVICE;
  return RESULT_IO;
}

/** Of ffmpeg only its errors; whatever else writes here, such as a system without ffmpeg, has a reason to. */
function lastError(log: string): string {
  const line = log.split("\n").findLast((text) => text.trim() && !/\[(info|warning)\] /.test(text)) ?? "";
  return line.replace(/^.*\[(error|fatal)\] /, "");
}
