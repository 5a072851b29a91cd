/**
 * The time of a script. It starts with the first picture, so that a slow computer plays the same story, and both
 * sides read it: the camera's thread for its pictures, the main thread for buttons and the list of devices.
 */
export class ScriptClock {
  readonly memory: SharedArrayBuffer;
  readonly #startedAt: Float64Array;

  constructor(memory = new SharedArrayBuffer(8)) {
    this.memory = memory;
    this.#startedAt = new Float64Array(memory);
  }

  /** Starts the clock unless it runs; the seconds since then. */
  start(): number {
    if (this.startedAt === 0) this.#startedAt[0] = Date.now();
    return this.seconds;
  }

  /** Milliseconds of the wall clock, 0 before the start. */
  get startedAt(): number {
    return this.#startedAt[0]!;
  }

  /** Before the start nothing has happened yet. */
  get seconds(): number {
    return this.startedAt === 0 ? Number.NEGATIVE_INFINITY : (Date.now() - this.startedAt) / 1000;
  }
}
