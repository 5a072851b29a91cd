import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { statSync } from "node:fs";
import { constants, setPriority } from "node:os";
import type { PixelFormat } from "../api.ts";
import { frameHead, streamHead, TICKS_PER_SECOND } from "./matroska.ts";

export const ENCODER_NAME = "libx264";

/** How long a finishing encoder may make no progress. Quitting waits for it, and has ten seconds in all. */
const STUCK_SECONDS = 5;

export interface VideoSettings {
  /** The file, which exists. */
  path: string;
  width: number;
  height: number;
  frameRate: number;
  bitrate: number;
}

export function encoderInstalled(): boolean {
  const answer = spawnSync("ffmpeg", ["-hide_banner", "-h", `encoder=${ENCODER_NAME}`], {
    encoding: "utf8",
    windowsHide: true,
  });
  // A missing encoder is only named in the text; the program itself ends well.
  return answer.status === 0 && answer.stdout.includes(`Encoder ${ENCODER_NAME}`);
}

/**
 * The program that compresses one take. It writes the file by itself, a playable fragment every second, and ends
 * it properly when its input ends: even when this whole program has been killed.
 */
export class VideoEncoder {
  readonly #settings: VideoSettings;
  readonly #process: ChildProcess;
  #log = "";
  #format: PixelFormat | undefined;
  #lastTime = -1;

  /** `ended` hears of the end whether or not it was asked for; a reason says what went wrong. */
  constructor(settings: VideoSettings, started: () => void, ended: (reason: string) => void) {
    this.#settings = settings;
    this.#process = spawn("ffmpeg", encoderArguments(settings), {
      stdio: ["pipe", "ignore", "pipe"],
      windowsHide: true,
    });
    this.#process.once("spawn", () => {
      try {
        // A late picture of the preview is no loss, a late frame of a take is one. Not every system allows it.
        setPriority(this.#process.pid!, constants.priority.PRIORITY_ABOVE_NORMAL);
      } catch {}
      started();
    });
    this.#process.stderr!.setEncoding("utf8").on("data", (text: string) => {
      this.#log = (this.#log + text).slice(-4000);
    });
    // The end of the process tells more than the broken pipe that comes with it.
    this.#process.stdin!.on("error", () => {});
    this.#process.once("error", (error) => ended(`The video encoder could not be started: ${error.message}`));
    this.#process.once("close", (code, signal) => {
      if (code === 0) return ended("");
      if (this.#process.killed) return ended("The video encoder stopped responding");
      // The system's own words, such as "No space left on device", end the last line that gives a reason.
      const lines = this.#log.trim().split("\n");
      const words =
        lines
          .findLast((line) => line.includes(": "))
          ?.split(": ")
          .at(-1) ?? lines.at(-1);
      ended(`The video encoder stopped: ${words || (signal ?? `code ${code}`)}`);
    });
  }

  /** Takes a frame at its time in 100 ns; its memory is free again when `done` is called. */
  write(pixels: Uint8Array, format: PixelFormat, time: number, done: () => void): void {
    const input = this.#process.stdin!;
    input.cork();
    if (!this.#format) {
      this.#format = format;
      input.write(streamHead(this.#settings.width, this.#settings.height, format));
    }
    // Two frames with one time would be one picture for a player.
    this.#lastTime = Math.max(this.#lastTime + 1, time);
    input.write(frameHead(this.#lastTime, pixels.length));
    input.write(pixels, done);
    input.uncork();
  }

  /** No more frames: the encoder finishes the file. One that is stuck is killed; its fragments so far still play. */
  end(): void {
    const input = this.#process.stdin!;
    if (input.writableEnded) return;
    input.end();
    let lastProgress = "";
    let idleSeconds = 0;
    const watchdog = setInterval(() => {
      const progress = `${input.writableLength} ${statSync(this.#settings.path, { throwIfNoEntry: false })?.size}`;
      idleSeconds = progress === lastProgress ? idleSeconds + 1 : 0;
      lastProgress = progress;
      if (idleSeconds === STUCK_SECONDS) this.#process.kill("SIGKILL");
    }, 1000).unref();
    this.#process.once("close", () => clearInterval(watchdog));
  }
}

function encoderArguments({ path, width, height, frameRate, bitrate }: VideoSettings): string[] {
  const colours = "scale=out_color_matrix=bt709:out_range=tv,format=yuv420p";
  // Frames share their colours in blocks of two by two.
  const even = `crop=${width - (width % 2)}:${height - (height % 2)}:0:0`;
  const time = `1:${TICKS_PER_SECOND}`;
  return [
    ...["-hide_banner", "-loglevel", "error", "-nostats"],
    // The head of the stream says everything: waiting for more would only hold frames back.
    ...["-probesize", "32", "-analyzeduration", "0", "-f", "matroska", "-i", "pipe:0"],
    ...["-vf", width % 2 || height % 2 ? `${even},${colours}` : colours],
    ...["-color_primaries", "bt709", "-color_trc", "bt709", "-colorspace", "bt709", "-color_range", "tv"],
    // The quickest preset that still makes High profile. At these bit rates a slower one shows no difference.
    ...["-c:v", ENCODER_NAME, "-preset", "superfast", "-profile:v", "high", "-bf", "0"],
    // On a busy computer more threads wait for each other longer than they help: four gave twice the frames of eight.
    ...["-threads", "4"],
    ...["-b:v", `${bitrate}`, "-maxrate", `${Math.round(bitrate * 1.5)}`, "-bufsize", `${bitrate * 2}`],
    // Without a rate the encoder takes the time scale for one and claims a level that few players accept.
    // The simpler entropy coder saves a sixth of the time, for a loss that no eye sees.
    ...["-x264-params", `fps=${frameRate}/1:cabac=0`],
    ...["-fps_mode", "passthrough", "-enc_time_base", time, "-video_track_timescale", `${TICKS_PER_SECOND}`],
    // Every second starts with a whole picture, and with it a fragment that plays without the ones after it.
    ...[
      "-force_key_frames",
      "expr:gte(t,n_forced)",
      "-movflags",
      "+empty_moov+default_base_moof+frag_keyframe",
    ],
    ...["-flush_packets", "1", "-f", "mp4", "-y", `file:${path}`],
  ];
}
