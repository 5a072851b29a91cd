import { Worker } from "node:worker_threads";
import { type CameraFrameInfo, RESULT_IO, type StreamFormat } from "../api.ts";
import { builtFile } from "../built-file.ts";
import type { CameraProcess } from "../engine/camera-process.ts";
import { FrameStore } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import type { SimulatedSource } from "../simulation/simulated-camera.ts";
import { CameraSignal } from "./camera-signal.ts";

/** The `workerData` of a camera's worker thread. */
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
  /** Keep the camera's original JPEGs alongside the decoded frames. */
  keepsJpeg: boolean;
  source: CameraWork["source"];
}

/** A camera that has not reported success or failure by then counts as open: frames may still arrive. */
const OPENING_MS = 1500;
const CLOSING_MS = 3000;
/** The ring buffer's size: enough for a reader that is a few frames late, and bounded for UHD. */
const RING_BYTES = 96 * 2 ** 20;

/** The main thread's handle to an open camera. A worker thread owns the device. */
export class OpenCamera {
  readonly info: CameraFrameInfo;
  readonly frames: FrameStore;
  readonly frameRate: number;
  /** The original JPEGs. Each frame's description is that of the decoded picture. */
  readonly jpegs?: FrameStore;
  readonly #signal = new CameraSignal();
  readonly #worker: Worker;

  private constructor({ width, height, frameRate, stream, keepsJpeg, source }: CameraOutput) {
    this.frameRate = frameRate;
    const layout = frameLayout(source.pixelFormat, width, height);
    this.info = { width, height, pixelFormat: stream, ...layout };
    const slots = Math.min(8, Math.max(4, Math.floor(RING_BYTES / layout.dataSize)));
    this.frames = FrameStore.allocate(slots, layout.dataSize);
    // A JPEG is never larger than its decoded frame.
    if (keepsJpeg) this.jpegs = FrameStore.allocate(3, layout.dataSize);
    const work: CameraWork = {
      frames: this.frames.memory,
      jpegs: this.jpegs?.memory,
      signal: this.#signal.memory,
      source,
    };
    this.#worker = new Worker(builtFile("camera.worker"), { workerData: work });
    // An open camera must not keep the process alive.
    this.#worker.unref();
    // A worker that fails to start counts as a lost camera instead of crashing the process.
    this.#worker.on("error", (error) => this.#signal.ended(RESULT_IO, String(error)));
  }

  /** Opens the device. A failure is reported through `lost`. */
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
   * Whether the newest frame is recent. After a stall it is not, and a photo must never show a finger that was under
   * the microscope earlier.
   */
  isCurrent(frames = this.frames): boolean {
    return !this.lost && frames.ageMs <= Math.max(1000, 3000 / (this.frameRate || 30));
  }

  get reason(): string {
    return this.#signal.reason;
  }

  /** True if the device has been released. */
  stop(): boolean {
    this.#worker.postMessage("stop");
    const free = this.#signal.waitEnded(CLOSING_MS);
    if (!free) void this.#worker.terminate();
    return free;
  }
}
