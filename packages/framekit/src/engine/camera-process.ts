import { spawn } from "node:child_process";
import { type PixelFormat, RESULT_BUSY, RESULT_IO, RESULT_NO_DEVICE } from "../api.ts";
import type { CameraSignal } from "../capture/camera-signal.ts";
import { captureTimeMs, type FrameStore } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import { readJpegSize } from "../jpeg/segments.ts";
import { readPictures } from "./read-pictures.ts";

const END_OF_JPEG = Buffer.of(0xff, 0xd9);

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
  const child = spawn(source.command, source.args, {
    stdio: ["ignore", "pipe", "pipe", jpegs ? "pipe" : "ignore"],
    windowsHide: true,
  });
  let stopped = false;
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
  child.stdout!.on("data", (chunk: Buffer) => {
    signal.running();
    readFrames(chunk);
  });
  if (jpegs) {
    const readJpegs = readPictures(
      (length) => (length <= jpegs.frameBytes ? jpegs.claim() : undefined),
      (jpeg) => {
        const size = readJpegSize(jpeg);
        // Without the mark of its end the picture broke off on the way.
        const isWhole = Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.length).includes(END_OF_JPEG);
        if (isWhole && size?.width === width && size.height === height)
          jpegs.publish({ width, height, pixelFormat, timestampMs: captureTimeMs() }, jpeg.length);
      },
    );
    child.stdio[3]!.on("data", readJpegs);
  }
  child.stderr!.setEncoding("utf8").on("data", (text: string) => {
    log = (log + text).slice(-4000);
    // The device has been opened in this mode, though a camera may be silent for a while yet.
    if (log.includes("Input #0")) signal.running();
  });
  child.on("error", (error) => signal.ended(RESULT_IO, error.message));
  child.on("close", (_code, killedBy) => {
    if (stopped) signal.ended(0);
    else if (killedBy) signal.ended(RESULT_IO, `The camera's process was ended by ${killedBy}`);
    else signal.ended(failureCode(log), lastError(log));
  });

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
