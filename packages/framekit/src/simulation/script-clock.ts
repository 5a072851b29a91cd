/**
 * A script's clock. It starts with the first frame, so that a slow computer plays the same sequence. The camera's
 * worker reads it for frames, the main thread for buttons and the device list.
 */
export class ScriptClock {
  readonly memory: SharedArrayBuffer;
  readonly #startedAt: Float64Array;

  constructor(memory = new SharedArrayBuffer(8)) {
    this.memory = memory;
    this.#startedAt = new Float64Array(memory);
  }

  /** Starts the clock if necessary and returns the elapsed seconds. */
  start(): number {
    if (this.startedAt === 0) this.#startedAt[0] = Date.now();
    return this.seconds;
  }

  /** The wall-clock start time in milliseconds; 0 before the start. */
  get startedAt(): number {
    return this.#startedAt[0]!;
  }

  /** Before the start nothing has happened yet. */
  get seconds(): number {
    return this.startedAt === 0 ? Number.NEGATIVE_INFINITY : (Date.now() - this.startedAt) / 1000;
  }
}
