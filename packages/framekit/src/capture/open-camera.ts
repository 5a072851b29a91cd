import { Worker } from "node:worker_threads";
import { type CameraFrameInfo, RESULT_IO, type StreamFormat } from "../api.ts";
import { builtFile } from "../built-file.ts";
import type { CameraProcess } from "../engine/camera-process.ts";
import { FrameStore } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import type { SimulatedSource } from "../simulation/simulated-camera.ts";
import { CameraSignal } from "./camera-signal.ts";

/** What a camera's thread works on. */
export interface CameraWork {
  frames: SharedArrayBuffer;
  jpegs?: SharedArrayBuffer;
  signal: SharedArrayBuffer;
  source: SimulatedSource | CameraProcess;
}

export interface CameraOutput {
  width: number;
  height: number;
  /** 0 when it is not known. */
  frameRate: number;
  stream: StreamFormat;
  /** The camera's own JPEG pictures are kept beside the frames made of them. */
  keepsJpeg: boolean;
  source: CameraWork["source"];
}

/** A camera that needs longer than this to say that it runs is taken at its word: the picture may still come. */
const OPENING_MS = 1500;
const CLOSING_MS = 3000;
/** Enough for a reader that is a few frames late, without a UHD picture taking all the memory. */
const RING_BYTES = 96 * 2 ** 20;

/** One camera that delivers. It belongs to the main thread; the device itself belongs to a thread of its own. */
export class OpenCamera {
  readonly info: CameraFrameInfo;
  readonly frames: FrameStore;
  readonly frameRate: number;
  /** Each frame is the JPEG that its description decodes to. */
  readonly jpegs?: FrameStore;
  readonly #signal = new CameraSignal();
  readonly #worker: Worker;

  private constructor({ width, height, frameRate, stream, keepsJpeg, source }: CameraOutput) {
    this.frameRate = frameRate;
    const layout = frameLayout(source.pixelFormat, width, height);
    this.info = { width, height, pixelFormat: stream, ...layout };
    const slots = Math.min(8, Math.max(4, Math.floor(RING_BYTES / layout.dataSize)));
    this.frames = FrameStore.allocate(slots, layout.dataSize);
    // A JPEG that is larger than its picture does not occur.
    if (keepsJpeg) this.jpegs = FrameStore.allocate(3, layout.dataSize);
    const work: CameraWork = {
      frames: this.frames.memory,
      jpegs: this.jpegs?.memory,
      signal: this.#signal.memory,
      source,
    };
    this.#worker = new Worker(builtFile("camera.worker"), { workerData: work });
    // The program may end while a camera is open; the thread then ends with it.
    this.#worker.unref();
    // A thread that cannot even start is a lost camera, not the end of the program.
    this.#worker.on("error", (error) => this.#signal.ended(RESULT_IO, String(error)));
  }

  /** Opens the device. A refusal shows in `lost`. */
  static start(output: CameraOutput): OpenCamera {
    const camera = new OpenCamera(output);
    camera.#signal.waitOpened(OPENING_MS);
    return camera;
  }

  /** The negative code that ended the capture, or 0 while it runs. */
  get lost(): number {
    return this.#signal.hasEnded ? this.#signal.code || RESULT_IO : 0;
  }

  /**
   * Whether the newest frame shows this moment. After a stall it does not, and a photo must never show the finger
   * that lay under the microscope a while ago.
   */
  isCurrent(frames = this.frames): boolean {
    return !this.lost && frames.ageMs <= Math.max(1000, 3000 / (this.frameRate || 30));
  }

  get reason(): string {
    return this.#signal.reason;
  }

  /** The device is free when this returns true. */
  stop(): boolean {
    this.#worker.postMessage("stop");
    const free = this.#signal.waitEnded(CLOSING_MS);
    if (!free) void this.#worker.terminate();
    return free;
  }
}
