/// <reference lib="es2024.sharedmemory" />
import type { PixelFormat } from "../api.ts";

/** Each capture has its own thread and thus a fresh origin: the monotonic clock stops during system sleep. */
const origin = Date.now() - performance.now();

/** The current capture time: the wall clock at the thread's start, advanced by the monotonic clock. */
export const captureTimeMs = () => origin + performance.now();

export interface FrameDescription {
  width: number;
  height: number;
  pixelFormat: PixelFormat;
  /** Capture time on the wall clock. */
  timestampMs: number;
}

export interface StoredFrame extends FrameDescription {
  /** Counts from 1 without gaps. */
  sequence: number;
  /** Packed as `frameLayout` says. */
  data: Uint8Array;
}

const FORMATS: readonly PixelFormat[] = ["nv12", "yuy2", "uyvy", "i420", "bgra", "rgba"];

// Word offsets in the header.
const SLOTS = 0;
const FRAME_BYTES = 1;
const NEWEST = 2;
const DROPPED = 3;
const FAILURE = 4;
/** The newest frame's arrival on both clocks. Float64s, and therefore on even words. */
const ARRIVAL = 6;
const ARRIVAL_DATE = 8;
const HEAD_WORDS = 16;

// Word offsets in each slot's description. The capture time is a Float64 and therefore starts on an even word.
const SEQUENCE = 0;
const WIDTH = 1;
const HEIGHT = 2;
const FORMAT = 3;
const LENGTH = 4;
const TIMESTAMP = 6;
const SLOT_WORDS = 8;

function monotonicMs(): number {
  return Number(process.hrtime.bigint()) / 1e6;
}

/**
 * A lock-free ring buffer of frames in shared memory, with one writer and any number of readers. The camera's worker
 * writes, the main thread reads the newest frame, and the recorder's worker reads every frame. To share the store,
 * pass `memory` to another thread and construct a `FrameStore` on it.
 *
 * The writer marks a slot as empty before writing, so a reader detects an overwrite afterwards and never returns a
 * torn frame.
 */
export class FrameStore {
  readonly memory: SharedArrayBuffer;
  readonly #words: Int32Array;
  readonly #times: Float64Array;
  readonly #bytes: Uint8Array[];

  constructor(memory: SharedArrayBuffer) {
    this.memory = memory;
    this.#words = new Int32Array(memory, 0, HEAD_WORDS);
    const slots = this.#words[SLOTS]!;
    const frameBytes = this.#words[FRAME_BYTES]!;
    const head = HEAD_WORDS + slots * SLOT_WORDS;
    this.#words = new Int32Array(memory, 0, head);
    this.#times = new Float64Array(memory, 0, head / 2);
    this.#bytes = Array.from(
      { length: slots },
      (_, slot) => new Uint8Array(memory, head * 4 + slot * frameBytes, frameBytes),
    );
  }

  static allocate(slots: number, frameBytes: number): FrameStore {
    const memory = new SharedArrayBuffer((HEAD_WORDS + slots * SLOT_WORDS) * 4 + slots * frameBytes);
    new Int32Array(memory, 0, HEAD_WORDS).set([slots, frameBytes]);
    return new FrameStore(memory);
  }

  /** The size of the largest frame that fits. */
  get frameBytes(): number {
    return this.#words[FRAME_BYTES]!;
  }

  /** The sequence of the newest frame, which is also the number of frames made; 0 before the first. */
  get newest(): number {
    return Atomics.load(this.#words, NEWEST);
  }

  /**
   * The age of the newest frame: the larger of the monotonic age and the wall-clock age, which includes system sleep.
   */
  get ageMs(): number {
    if (this.newest === 0) return Number.POSITIVE_INFINITY;
    return Math.max(monotonicMs() - this.#times[ARRIVAL / 2]!, Date.now() - this.#times[ARRIVAL_DATE / 2]!);
  }

  /** Frames that were lost or corrupt. */
  get dropped(): number {
    return Atomics.load(this.#words, DROPPED);
  }

  /** The negative code of the latest failure, or 0. */
  get failure(): number {
    return Atomics.load(this.#words, FAILURE);
  }

  /** Writer: returns the buffer for the next frame and invalidates the frame that it held. */
  claim(): Uint8Array {
    const slot = this.#slotOf(this.newest + 1);
    Atomics.store(this.#words, this.#head(slot) + SEQUENCE, 0);
    return this.#bytes[slot]!;
  }

  /** Writer: the claimed memory now holds a frame of `length` bytes. */
  publish(frame: FrameDescription, length: number): void {
    const sequence = this.newest + 1;
    const head = this.#head(this.#slotOf(sequence));
    this.#words[head + WIDTH] = frame.width;
    this.#words[head + HEIGHT] = frame.height;
    this.#words[head + FORMAT] = FORMATS.indexOf(frame.pixelFormat);
    this.#words[head + LENGTH] = length;
    this.#times[(head + TIMESTAMP) / 2] = frame.timestampMs;
    this.#times[ARRIVAL / 2] = monotonicMs();
    this.#times[ARRIVAL_DATE / 2] = Date.now();
    Atomics.store(this.#words, head + SEQUENCE, sequence);
    Atomics.store(this.#words, NEWEST, sequence);
    Atomics.notify(this.#words, NEWEST);
  }

  /** Resolves when another frame has arrived, or after `timeoutMs`. */
  async next(timeoutMs: number): Promise<void> {
    await Atomics.waitAsync(this.#words, NEWEST, this.newest, timeoutMs).value;
  }

  /** Writer: a frame was lost. `failure` is its negative code. */
  drop(failure: number): void {
    Atomics.store(this.#words, FAILURE, failure);
    Atomics.add(this.#words, DROPPED, 1);
  }

  /**
   * Copies a frame, into `destination` if given. Undefined if the frame has not arrived, has been overwritten, or
   * does not fit into the destination.
   */
  read(sequence: number, destination?: Uint8Array): StoredFrame | undefined {
    return this.use(sequence, (frame) => {
      if (!destination) return { ...frame, data: frame.data.slice() };
      if (destination.length < frame.data.length) return undefined;
      destination.set(frame.data);
      return { ...frame, data: destination.subarray(0, frame.data.length) };
    });
  }

  /** Processes a frame in place. The result is discarded if the writer overwrote the frame meanwhile. */
  use<T>(sequence: number, work: (frame: StoredFrame) => T): T | undefined {
    if (sequence < 1) return undefined;
    const slot = this.#slotOf(sequence);
    const head = this.#head(slot);
    if (Atomics.load(this.#words, head + SEQUENCE) !== sequence) return undefined;
    const result = work({
      sequence,
      width: this.#words[head + WIDTH]!,
      height: this.#words[head + HEIGHT]!,
      pixelFormat: FORMATS[this.#words[head + FORMAT]!] ?? "rgba",
      timestampMs: this.#times[(head + TIMESTAMP) / 2]!,
      data: this.#bytes[slot]!.subarray(0, this.#words[head + LENGTH]),
    });
    return Atomics.load(this.#words, head + SEQUENCE) === sequence ? result : undefined;
  }

  #slotOf(sequence: number): number {
    return sequence % this.#bytes.length;
  }

  #head(slot: number): number {
    return HEAD_WORDS + slot * SLOT_WORDS;
  }
}
