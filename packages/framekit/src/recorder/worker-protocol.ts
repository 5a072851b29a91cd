import type { PixelFormat } from "../api.ts";
import type { FinishedVideo } from "./finish-mp4.ts";
import type { VideoSettings } from "./video-encoder.ts";

/** The backlog allowed while the encoder starts or is delayed: two seconds of 1080p. */
export const MAX_WAITING_BYTES = 256 * 2 ** 20;

/** The `workerData` of a recording's worker thread. */
export interface RecorderWork {
  settings: VideoSettings;
  /** A `CameraSignal`: running once the encoder has started, ended once the file is complete. */
  signal: SharedArrayBuffer;
  /** `RecordingCounters`. */
  counters: SharedArrayBuffer;
  /** The camera's `FrameStore`. Without one, frames arrive as messages. */
  frames?: SharedArrayBuffer;
}

export interface ExternalFrame {
  pixels: Uint8Array;
  format: PixelFormat;
  /** Time since the first frame, in units of 100 ns. */
  time: number;
}

const WRITTEN = 0;
const DROPPED = 1;
const DURATION_MS = 2;

/** The progress of a recording, readable from any thread. */
export class RecordingCounters {
  readonly memory: SharedArrayBuffer;
  readonly #words: Int32Array;

  constructor(memory = new SharedArrayBuffer(12)) {
    this.memory = memory;
    this.#words = new Int32Array(memory);
  }

  get framesWritten(): number {
    return Atomics.load(this.#words, WRITTEN);
  }

  get framesDropped(): number {
    return Atomics.load(this.#words, DROPPED);
  }

  get durationMs(): number {
    return Atomics.load(this.#words, DURATION_MS);
  }

  /** The encoder has accepted the frame with this timestamp, in units of 100 ns. */
  written(time: number): void {
    Atomics.add(this.#words, WRITTEN, 1);
    Atomics.store(this.#words, DURATION_MS, Math.round(time / 10_000));
  }

  dropped(): void {
    Atomics.add(this.#words, DROPPED, 1);
  }

  /** The file's counts are authoritative: an encoder that died may not have written all the frames that it accepted. */
  finished({ frames, durationMs }: FinishedVideo): void {
    Atomics.store(this.#words, WRITTEN, frames);
    Atomics.store(this.#words, DURATION_MS, Math.round(durationMs));
  }
}
