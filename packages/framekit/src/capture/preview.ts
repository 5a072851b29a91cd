import { type FrameRead, RESULT_NO } from "../api.ts";
import type { FrameStore, StoredFrame } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import { scaleToFit } from "../frames/scale.ts";
import type { OpenCamera } from "./open-camera.ts";

/** Three: one on its way to the page, one that waits for it, one to fill. */
const SLOTS = 3;

/** The live picture of one open camera: its newest frame, no larger and no more often than asked for. */
export class Preview {
  readonly isDirect: boolean;
  readonly #camera: OpenCamera;
  readonly #frames: FrameStore;
  readonly #maxWidth: number;
  readonly #maxHeight: number;
  /** Every frame, or every second or third of a camera that is faster than asked for. */
  readonly #step: number;
  readonly #slots: Uint8Array[];
  /** The sequence that each slot is lent for, 0 while it is free. */
  readonly #lent = new Array<number>(SLOTS).fill(0);
  #rate: { sequence: number; timestampMs: number; fps?: number } = { sequence: 0, timestampMs: 0 };

  constructor(
    camera: OpenCamera,
    maxWidth: number,
    maxHeight: number,
    fps: number,
    slots: Uint8Array[] = [],
  ) {
    this.#camera = camera;
    this.#frames = camera.frames;
    this.#maxWidth = maxWidth;
    this.#maxHeight = maxHeight;
    this.#step = Math.max(1, Math.round(camera.frameRate / fps));
    this.isDirect = slots.length === SLOTS && slots.every((slot) => slot.length >= camera.frames.frameBytes);
    this.#slots = this.isDirect ? slots : [];
  }

  latest(afterSequence: number, destination?: Uint8Array): FrameRead {
    const sequence = this.#frames.newest;
    // A photo asks after 0: it takes the newest frame, due or not, but none from before a stall.
    const wanted = afterSequence > 0 ? sequence >= afterSequence + this.#step : this.#camera.isCurrent();
    if (!wanted) return this.#nothing();
    const slot = this.isDirect ? this.#lent.indexOf(0) : -1;
    if (this.isDirect && slot < 0) return this.#nothing();
    const frame = this.#read(sequence, this.#slots[slot] ?? destination);
    if (!frame) return this.#nothing();
    if (slot >= 0) this.#lent[slot] = sequence;
    const { bytesPerRow, planeOffsets, planeStrides } = frameLayout(
      frame.pixelFormat,
      frame.width,
      frame.height,
    );
    return {
      result: 0,
      ...frame,
      dataLength: frame.data.length,
      bytesPerRow,
      planeOffsets,
      planeStrides,
      ...this.counters(),
      producerFps: this.#measure(frame),
      producerMode: this.isDirect ? "callback" : "polling",
      deliveryMode: "copy",
      ...(slot >= 0 && { directSlot: slot }),
    };
  }

  /** A slot that has been lent again since is not taken away from its new borrower. */
  release(slot: number, sequence: number): void {
    if (this.#lent[slot] === sequence) this.#lent[slot] = 0;
  }

  releaseAll(): void {
    this.#lent.fill(0);
  }

  /** The frame in `target`, or in memory of its own; nothing when the camera has overwritten it meanwhile. */
  #read(sequence: number, target?: Uint8Array): StoredFrame | undefined {
    return this.#frames.use(sequence, (frame) => {
      const fitting = scaleToFit(frame, this.#maxWidth, this.#maxHeight);
      if (!target) return { ...fitting, data: fitting.data.slice() };
      if (target.length < fitting.data.length)
        throw new RangeError(`A frame of ${fitting.data.length} bytes does not fit into ${target.length}`);
      target.set(fitting.data);
      return { ...fitting, data: target.subarray(0, fitting.data.length) };
    });
  }

  /** Frames a second over the last second or so; nothing until one has passed. */
  #measure({ sequence, timestampMs }: StoredFrame): number | undefined {
    const elapsed = timestampMs - this.#rate.timestampMs;
    if (elapsed >= 1000) {
      const fps = this.#rate.sequence ? ((sequence - this.#rate.sequence) * 1000) / elapsed : undefined;
      this.#rate = { sequence, timestampMs, fps };
    }
    return this.#rate.fps;
  }

  /** They go with every read. */
  counters() {
    return { producedFrames: this.#frames.newest, droppedFrames: this.#frames.dropped };
  }

  #nothing(): FrameRead {
    const { failure } = this.#frames;
    return { result: RESULT_NO, ...(failure && { lastResult: failure }), ...this.counters() };
  }
}
