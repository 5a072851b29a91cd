import { type FrameRead, RESULT_NO } from "../api.ts";
import type { FrameStore, StoredFrame } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import { scaleToFit } from "../frames/scale.ts";
import type { OpenCamera } from "./open-camera.ts";

/** One slot in flight to the page, one waiting, one being filled. */
const SLOTS = 3;

/** The preview of one open camera: its newest frame, limited to the requested size and rate. */
export class Preview {
  readonly isDirect: boolean;
  readonly #camera: OpenCamera;
  readonly #frames: FrameStore;
  readonly #maxWidth: number;
  readonly #maxHeight: number;
  /** 1 for every frame; 2, 3 and so on to thin out a camera that is faster than requested. */
  readonly #step: number;
  readonly #slots: Uint8Array[];
  /** The sequence number of the frame in each slot; 0 while the slot is free. */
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
    // Photos pass 0 and get the newest frame regardless of the rate limit, but none from before a stall.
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

  /** Ignores a stale release: the slot may already hold a newer frame. */
  release(slot: number, sequence: number): void {
    if (this.#lent[slot] === sequence) this.#lent[slot] = 0;
  }

  releaseAll(): void {
    this.#lent.fill(0);
  }

  /** Copies the frame into `target` or a new buffer. Undefined if the camera has overwritten it meanwhile. */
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

  /** The frame rate over about the last second; undefined during the first second. */
  #measure({ sequence, timestampMs }: StoredFrame): number | undefined {
    const elapsed = timestampMs - this.#rate.timestampMs;
    if (elapsed >= 1000) {
      const fps = this.#rate.sequence ? ((sequence - this.#rate.sequence) * 1000) / elapsed : undefined;
      this.#rate = { sequence, timestampMs, fps };
    }
    return this.#rate.fps;
  }

  /** Included in every read. */
  counters() {
    return { producedFrames: this.#frames.newest, droppedFrames: this.#frames.dropped };
  }

  #nothing(): FrameRead {
    const { failure } = this.#frames;
    return { result: RESULT_NO, ...(failure && { lastResult: failure }), ...this.counters() };
  }
}
