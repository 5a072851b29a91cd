import { closeSync, openSync } from "node:fs";
import { Worker } from "node:worker_threads";
import {
  type CameraRecordingCalls,
  type ExternalRecordingCalls,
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
import { ENCODER_NAME, encoderInstalled, encoderInstalledSync, type VideoSettings } from "./video-encoder.ts";
import {
  type ExternalFrame,
  MAX_WAITING_BYTES,
  type RecorderWork,
  RecordingCounters,
} from "./worker-protocol.ts";

const STARTING_MS = 5000;
/** The encoder finishes within a second, but flushing the file to a slow disk can take long. */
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

/** The main thread's handle to one recording. A worker thread does all the work. */
class Recording {
  readonly settings: VideoSettings;
  readonly #signal = new CameraSignal();
  readonly #counters = new RecordingCounters();
  readonly #worker: Worker;
  #handed = 0;
  #start: number | undefined;
  /** When the worker must have completed the file, in terms of `performance.now()`. Set once frames are refused. */
  #deadline: number | undefined;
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
    // If the program exits during a recording, the encoder sees the end of its input and completes the file.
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
    if (this.hasEnded || this.#deadline !== undefined) return false;
    if ((this.#handed - this.#counters.framesWritten) * pixels.length >= MAX_WAITING_BYTES) {
      this.#counters.dropped();
      return false;
    }
    this.#start ??= microseconds;
    const time = Math.round(((microseconds - this.#start) * TICKS_PER_SECOND) / 1_000_000);
    // Copied, because the caller reuses its buffer immediately.
    const frame: ExternalFrame = { pixels: new Uint8Array(pixels), format, time };
    this.#worker.postMessage(frame, [frame.pixels.buffer as ArrayBuffer]);
    this.#handed++;
    return true;
  }

  /** Resolves when `stop` need not block any longer. */
  async finish(): Promise<void> {
    await this.#signal.whenEnded(this.#end());
  }

  /** Blocks until the file is complete. Returns 0 if the result has already been reported. */
  stop(): number {
    if (this.#collected) return RESULT_OK;
    this.#collected = true;
    if (this.#signal.waitEnded(this.#end())) return this.#signal.code;
    return this.#giveUp("The video encoder did not finish the file in time");
  }

  /** Tells the worker to complete the file, and returns the milliseconds left for that. */
  #end(): number {
    if (this.#deadline === undefined) {
      this.#deadline = performance.now() + FINISHING_MS;
      if (!this.hasEnded) this.#worker.postMessage("stop");
    }
    return Math.max(0, this.#deadline - performance.now());
  }

  #giveUp(reason: string): number {
    this.#signal.ended(RESULT_IO, reason);
    void this.#worker.terminate();
    return RESULT_IO;
  }
}

/**
 * Creates the recorder for the open camera and the one for supplied frames. Each runs one recording at a time.
 * `openFrames` returns the frame store of the open camera, which the recorder reads from a worker thread. `fail` stores
 * the reason of a failed start for `getLastError` and returns its code.
 */
export function openRecorder(
  openFrames: () => FrameStore | undefined,
  fail: (code: number, reason: string) => number,
): CameraRecordingCalls & ExternalRecordingCalls {
  let installed: boolean | undefined;
  // Cached: the page polls this every second, and the check blocks the main thread on a child process.
  const available = () => {
    installed ??= encoderInstalledSync();
    return installed;
  };

  const recorder = (source?: () => FrameStore | undefined) => {
    let recording: Recording | undefined;
    return {
      available,
      start(path: string, width: number, height: number, frameRate: number, bitrate: number): number {
        if (recording && !recording.hasEnded) return fail(RESULT_BUSY, "A recording is already running");
        const frames = source?.();
        if (source && !frames) return fail(RESULT_NO_DEVICE, "There is no open camera to record");
        try {
          // The encoder opens the file only with the first frame, too late to fail the start.
          closeSync(openSync(path, "w"));
        } catch (error) {
          return fail(RESULT_IO, (error as Error).message);
        }
        const started = new Recording({ path, width, height, frameRate, bitrate }, frames);
        if (started.hasEnded) return fail(RESULT_IO, started.status.error);
        recording = started;
        return RESULT_OK;
      },
      finish: async () => recording?.finish(),
      stop: () => recording?.stop() ?? RESULT_OK,
      status: () => recording?.status ?? IDLE,
      enqueue(
        pixels: Uint8Array,
        width: number,
        height: number,
        format: "rgba" | "bgra",
        timestampMicroseconds: number,
      ): boolean {
        const fits = recording?.settings.width === width && recording.settings.height === height;
        return (
          fits &&
          pixels.length === width * height * 4 &&
          recording!.enqueue(pixels, format, timestampMicroseconds)
        );
      },
    };
  };

  const camera = recorder(openFrames);
  const external = recorder();
  return {
    async cameraRecordingPrepare() {
      installed ??= await encoderInstalled();
    },
    cameraRecordingAvailable: camera.available,
    cameraRecordingStart: camera.start,
    cameraRecordingFinish: camera.finish,
    cameraRecordingStop: camera.stop,
    cameraRecordingStatus: camera.status,
    externalRecordingAvailable: external.available,
    externalRecordingStart: external.start,
    externalRecordingFinish: external.finish,
    externalRecordingStop: external.stop,
    externalRecordingStatus: external.status,
    externalRecordingEnqueue: external.enqueue,
  };
}
