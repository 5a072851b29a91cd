import type { PixelFormat } from "../api.ts";
import type { FinishedVideo } from "./finish-mp4.ts";
import type { VideoSettings } from "./video-encoder.ts";

/** Frames that may wait for an encoder that is still starting or was held up: two seconds of 1080p. */
export const MAX_WAITING_BYTES = 256 * 2 ** 20;

/** What the thread of a take works on. */
export interface RecorderWork {
  settings: VideoSettings;
  /** A `CameraSignal`: it runs when the encoder has started, and has ended when the file is complete. */
  signal: SharedArrayBuffer;
  /** `TakeCounters`. */
  counters: SharedArrayBuffer;
  /** The camera's `FrameStore`; without one the frames come as messages. */
  frames?: SharedArrayBuffer;
}

export interface HandedFrame {
  pixels: Uint8Array;
  format: PixelFormat;
  /** In 100 ns from the first frame. */
  time: number;
}

const WRITTEN = 0;
const DROPPED = 1;
const DURATION_MS = 2;

/** How far a take has come, readable from any thread. */
export class TakeCounters {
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

  /** The encoder has taken the frame of this time, in 100 ns. */
  written(time: number): void {
    Atomics.add(this.#words, WRITTEN, 1);
    Atomics.store(this.#words, DURATION_MS, Math.round(time / 10_000));
  }

  dropped(): void {
    Atomics.add(this.#words, DROPPED, 1);
  }

  /** The file has the last word: what an encoder took before it died may never have reached it. */
  finished({ frames, durationMs }: FinishedVideo): void {
    Atomics.store(this.#words, WRITTEN, frames);
    Atomics.store(this.#words, DURATION_MS, Math.round(durationMs));
  }
}
