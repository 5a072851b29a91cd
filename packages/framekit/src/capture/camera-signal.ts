/// <reference lib="es2024.sharedmemory" />
import { RESULT_IO } from "../api.ts";

const STATE = 0;
const CODE = 1;

/** Byte offset of the reason text, which follows the two numeric fields. */
const TEXT_START = 8;
const TEXT_BYTES = 1016;

const OPENING = 0;
const RUNNING = 1;
const ENDED = 2;

/** The device's state in shared memory: set by the camera's worker thread and awaited by the main thread. */
export class CameraSignal {
  readonly memory: SharedArrayBuffer;
  readonly #words: Int32Array;
  readonly #text: Buffer;

  constructor(memory = new SharedArrayBuffer(TEXT_START + TEXT_BYTES)) {
    this.memory = memory;
    this.#words = new Int32Array(memory, 0, 2);
    this.#text = Buffer.from(memory, TEXT_START, TEXT_BYTES);
  }

  /** Worker: the device has been opened. */
  running(): void {
    if (Atomics.compareExchange(this.#words, STATE, OPENING, RUNNING) === OPENING)
      Atomics.notify(this.#words, STATE);
  }

  /** Worker: the device has been released. A negative code means that the device was lost. */
  ended(code: number, reason = ""): void {
    if (this.hasEnded) return;
    // The last byte stays 0, so that a long reason is cut off instead of lost.
    this.#text.fill(0).write(reason, 0, TEXT_BYTES - 1);
    Atomics.store(this.#words, CODE, code);
    Atomics.store(this.#words, STATE, ENDED);
    Atomics.notify(this.#words, STATE);
  }

  /** Worker: reports a crash through shared memory, because a blocked main thread receives no events. */
  endOnCrash(): void {
    process.on("uncaughtException", (error) => {
      this.ended(RESULT_IO, String(error));
      process.exit(1);
    });
  }

  get hasEnded(): boolean {
    return Atomics.load(this.#words, STATE) === ENDED;
  }

  get code(): number {
    return Atomics.load(this.#words, CODE);
  }

  get reason(): string {
    return this.#text.toString("utf8", 0, this.#text.indexOf(0));
  }

  /** Main thread: waits until the device has opened or failed. False on timeout. */
  waitOpened(timeoutMs: number): boolean {
    return Atomics.wait(this.#words, STATE, OPENING, timeoutMs) !== "timed-out";
  }

  /** Main thread: resolves when an opened device has been released, or after `timeoutMs`. */
  async whenEnded(timeoutMs: number): Promise<void> {
    await Atomics.waitAsync(this.#words, STATE, RUNNING, timeoutMs).value;
  }

  /** Main thread: waits until the device has been released. */
  waitEnded(timeoutMs: number): boolean {
    const deadline = performance.now() + timeoutMs;
    for (let state = Atomics.load(this.#words, STATE); state !== ENDED; ) {
      const left = deadline - performance.now();
      if (left <= 0) return false;
      Atomics.wait(this.#words, STATE, state, left);
      state = Atomics.load(this.#words, STATE);
    }
    return true;
  }
}
