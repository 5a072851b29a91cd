import { type ChildProcess, execFile, spawn, spawnSync } from "node:child_process";
import { statSync } from "node:fs";
import { constants, setPriority } from "node:os";
import { promisify } from "node:util";
import type { PixelFormat } from "../api.ts";
import { frameHead, streamHead, TICKS_PER_SECOND } from "./matroska.ts";

export const ENCODER_NAME = "libx264";

/** How long a finishing encoder may make no progress. Shutdown waits for the encoder and is limited to ten seconds. */
const STUCK_SECONDS = 5;

export interface VideoSettings {
  /** The output file, which must exist. */
  path: string;
  width: number;
  height: number;
  frameRate: number;
  bitrate: number;
}

const CHECK_ARGUMENTS = ["-hide_banner", "-h", `encoder=${ENCODER_NAME}`];
const CHECK_OPTIONS = { encoding: "utf8", windowsHide: true } as const;
/** ffmpeg exits with 0 even if the encoder is missing, so its output is checked. */
const listsEncoder = (output: string) => output.includes(`Encoder ${ENCODER_NAME}`);

export async function encoderInstalled(): Promise<boolean> {
  const { stdout } = await promisify(execFile)("ffmpeg", CHECK_ARGUMENTS, CHECK_OPTIONS).catch(() => ({
    stdout: "",
  }));
  return listsEncoder(stdout);
}

export function encoderInstalledSync(): boolean {
  const { status, stdout } = spawnSync("ffmpeg", CHECK_ARGUMENTS, CHECK_OPTIONS);
  return status === 0 && listsEncoder(stdout);
}

/**
 * The ffmpeg process that encodes one recording. It writes a playable fragment every second and finalizes the file
 * when its input ends, even if this program has been killed.
 */
export class VideoEncoder {
  readonly #settings: VideoSettings;
  readonly #process: ChildProcess;
  #log = "";
  #format: PixelFormat | undefined;
  #lastTime = -1;

  /** `ended` is called on every exit, requested or not, with the reason in case of a failure. */
  constructor(settings: VideoSettings, started: () => void, ended: (reason: string) => void) {
    this.#settings = settings;
    this.#process = spawn("ffmpeg", encoderArguments(settings), {
      stdio: ["pipe", "ignore", "pipe"],
      windowsHide: true,
    });
    this.#process.once("spawn", () => {
      try {
        // A late preview frame is harmless, but a late recording frame is lost. Not every system allows this call.
        setPriority(this.#process.pid!, constants.priority.PRIORITY_ABOVE_NORMAL);
      } catch {}
      started();
    });
    this.#process.stderr!.setEncoding("utf8").on("data", (text: string) => {
      this.#log = (this.#log + text).slice(-4000);
    });
    // The process exit is more informative than the broken pipe that accompanies it.
    this.#process.stdin!.on("error", () => {});
    this.#process.once("error", (error) => ended(`The video encoder could not be started: ${error.message}`));
    this.#process.once("close", (code, signal) => {
      if (code === 0) return ended("");
      if (this.#process.killed) return ended("The video encoder stopped responding");
      // The system's error message, such as "No space left on device", ends the last line that gives a reason.
      const lines = this.#log.trim().split("\n");
      const words =
        lines
          .findLast((line) => line.includes(": "))
          ?.split(": ")
          .at(-1) ?? lines.at(-1);
      ended(`The video encoder stopped: ${words || (signal ?? `code ${code}`)}`);
    });
  }

  /** Writes a frame with its timestamp in units of 100 ns. The buffer may be reused once `done` is called. */
  write(pixels: Uint8Array, format: PixelFormat, time: number, done: () => void): void {
    const input = this.#process.stdin!;
    input.cork();
    if (!this.#format) {
      this.#format = format;
      input.write(streamHead(this.#settings.width, this.#settings.height, format));
    }
    // Players show only one of two frames with the same timestamp.
    this.#lastTime = Math.max(this.#lastTime + 1, time);
    input.write(frameHead(this.#lastTime, pixels.length));
    input.write(pixels, done);
    input.uncork();
  }

  /** Ends the input, so that the encoder finalizes the file. A stuck encoder is killed; its fragments still play. */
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
  // 4:2:0 chroma subsampling requires even dimensions.
  const even = `crop=${width - (width % 2)}:${height - (height % 2)}:0:0`;
  const time = `1:${TICKS_PER_SECOND}`;
  return [
    ...["-hide_banner", "-loglevel", "error", "-nostats"],
    // The stream header describes the format completely, so probing would only delay frames.
    ...["-probesize", "32", "-analyzeduration", "0", "-f", "matroska", "-i", "pipe:0"],
    ...["-vf", width % 2 || height % 2 ? `${even},${colours}` : colours],
    ...["-color_primaries", "bt709", "-color_trc", "bt709", "-colorspace", "bt709", "-color_range", "tv"],
    // The fastest preset that still produces High profile. At these bitrates a slower one looks the same.
    ...["-c:v", ENCODER_NAME, "-preset", "superfast", "-profile:v", "high", "-bf", "0"],
    // Under load, more threads are slower: four encoded twice as many frames as eight.
    ...["-threads", "4"],
    ...["-b:v", `${bitrate}`, "-maxrate", `${Math.round(bitrate * 1.5)}`, "-bufsize", `${bitrate * 2}`],
    // Without `fps`, x264 uses the time scale as the frame rate and declares a level that few players accept. CAVLC
    // instead of CABAC saves a sixth of the time without visible loss.
    ...["-x264-params", `fps=${frameRate}/1:cabac=0`],
    ...["-fps_mode", "passthrough", "-enc_time_base", time, "-video_track_timescale", `${TICKS_PER_SECOND}`],
    // A key frame every second starts a new fragment, which plays without the following ones.
    ...[
      "-force_key_frames",
      "expr:gte(t,n_forced)",
      "-movflags",
      "+empty_moov+default_base_moof+frag_keyframe",
    ],
    ...["-flush_packets", "1", "-f", "mp4", "-y", `file:${path}`],
  ];
}
