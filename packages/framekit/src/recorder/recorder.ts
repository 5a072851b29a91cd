import { closeSync, openSync } from "node:fs";
import { Worker } from "node:worker_threads";
import {
  type OpenRecorder,
  RESULT_BUSY,
  RESULT_IO,
  RESULT_NO_DEVICE,
  RESULT_OK,
  type RecordingStatus,
} from "../api.ts";
import { builtFile } from "../built-file.ts";
import { CameraSignal } from "../capture/camera-signal.ts";
import type { FrameStore } from "../frames/frame-store.ts";
import { TICKS_PER_SECOND } from "./matroska.ts";
import { type HandedFrame, MAX_WAITING_BYTES, type RecorderWork, TakeCounters } from "./take.ts";
import { ENCODER_NAME, encoderInstalled, type VideoSettings } from "./video-encoder.ts";

const STARTING_MS = 5000;
/** The encoder has a fraction of a second of work left; a slow disk may need long to take the file in. */
const FINISHING_MS = 60_000;

const IDLE: RecordingStatus = {
  recording: false,
  error: "",
  encoderName: "",
  encoderAcceleration: "",
  conversionBackend: "",
  accelerationFallbackReason: "",
  framesWritten: 0,
  framesDropped: 0,
  durationMs: 0,
  width: 0,
  height: 0,
  frameRate: 0,
  bitrate: 0,
};

/** One take, from the main thread's side. All work is done by a thread of its own. */
class Take {
  readonly settings: VideoSettings;
  readonly #signal = new CameraSignal();
  readonly #counters = new TakeCounters();
  readonly #worker: Worker;
  #handed = 0;
  #start: number | undefined;
  #collected = false;

  constructor(settings: VideoSettings, frames?: FrameStore) {
    this.settings = settings;
    const work: RecorderWork = {
      settings,
      signal: this.#signal.memory,
      counters: this.#counters.memory,
      frames: frames?.memory,
    };
    this.#worker = new Worker(builtFile("recorder.worker"), { workerData: work });
    // Should the program end during a take, the encoder sees the end of its input and completes the file.
    this.#worker.unref();
    this.#worker.on("error", (error) => this.#signal.ended(RESULT_IO, String(error)));
    if (!this.#signal.waitOpened(STARTING_MS)) this.#giveUp("The video encoder did not start");
  }

  get hasEnded(): boolean {
    return this.#signal.hasEnded;
  }

  get status(): RecordingStatus {
    const { width, height, frameRate, bitrate } = this.settings;
    const { framesWritten, framesDropped, durationMs } = this.#counters;
    return {
      recording: !this.hasEnded,
      error: this.hasEnded ? this.#signal.reason : "",
      encoderName: ENCODER_NAME,
      encoderAcceleration: "software",
      conversionBackend: "cpu",
      accelerationFallbackReason: "",
      framesWritten,
      framesDropped,
      durationMs,
      width: width - (width % 2),
      height: height - (height % 2),
      frameRate,
      bitrate,
    };
  }

  enqueue(pixels: Uint8Array, format: "rgba" | "bgra", microseconds: number): boolean {
    if (this.hasEnded) return false;
    if ((this.#handed - this.#counters.framesWritten) * pixels.length >= MAX_WAITING_BYTES) {
      this.#counters.dropped();
      return false;
    }
    this.#start ??= microseconds;
    const time = Math.round(((microseconds - this.#start) * TICKS_PER_SECOND) / 1_000_000);
    // The caller uses its memory again at once.
    const frame: HandedFrame = { pixels: new Uint8Array(pixels), format, time };
    this.#worker.postMessage(frame, [frame.pixels.buffer as ArrayBuffer]);
    this.#handed++;
    return true;
  }

  /** Returns when the file is complete; 0 once that has been told. */
  stop(): number {
    if (this.#collected) return RESULT_OK;
    this.#collected = true;
    if (!this.hasEnded) this.#worker.postMessage("stop");
    if (this.#signal.waitEnded(FINISHING_MS)) return this.#signal.code;
    return this.#giveUp("The video encoder did not finish the file in time");
  }

  #giveUp(reason: string): number {
    this.#signal.ended(RESULT_IO, reason);
    void this.#worker.terminate();
    return RESULT_IO;
  }
}

/** Makes the camera's recorder and the one for frames that the caller hands over; each holds one take at a time. */
export const openRecorder: OpenRecorder = (openFrames, fail) => {
  let installed: boolean | undefined;
  // Asked every second by those who show it, and answered by a program that the main thread waits for.
  const available = () => {
    installed ??= encoderInstalled();
    return installed;
  };

  const recorder = (source?: () => FrameStore | undefined) => {
    let take: Take | undefined;
    return {
      available,
      start(path: string, width: number, height: number, frameRate: number, bitrate: number): number {
        if (take && !take.hasEnded) return fail(RESULT_BUSY, "A recording is already running");
        const frames = source?.();
        if (source && !frames) return fail(RESULT_NO_DEVICE, "There is no open camera to record");
        try {
          // The encoder opens its file only with the first frame, too late for a refusal.
          closeSync(openSync(path, "w"));
        } catch (error) {
          return fail(RESULT_IO, (error as Error).message);
        }
        const started = new Take({ path, width, height, frameRate, bitrate }, frames);
        if (started.hasEnded) return fail(RESULT_IO, started.status.error);
        take = started;
        return RESULT_OK;
      },
      stop: () => take?.stop() ?? RESULT_OK,
      status: () => take?.status ?? IDLE,
      enqueue(
        pixels: Uint8Array,
        width: number,
        height: number,
        format: "rgba" | "bgra",
        timestampMicroseconds: number,
      ): boolean {
        const fits = take?.settings.width === width && take.settings.height === height;
        return (
          fits && pixels.length === width * height * 4 && take!.enqueue(pixels, format, timestampMicroseconds)
        );
      },
    };
  };

  const camera = recorder(openFrames);
  const external = recorder();
  return {
    cameraRecordingAvailable: camera.available,
    cameraRecordingStart: camera.start,
    cameraRecordingStop: camera.stop,
    cameraRecordingStatus: camera.status,
    externalRecordingAvailable: external.available,
    externalRecordingStart: external.start,
    externalRecordingStop: external.stop,
    externalRecordingStatus: external.status,
    externalRecordingEnqueue: external.enqueue,
  };
};
