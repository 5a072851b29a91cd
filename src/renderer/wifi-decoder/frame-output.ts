import type { WifiDecoderMessage } from "../../shared/contract/wifi-decoder.ts";
import { safeCameraFrameBytes } from "../../shared/frame-size.ts";

const MAX_WAITING_BYTES = 48 * 1024 * 1024;
const waitingLimit = (recording: boolean) => (recording ? 6 : 1);

const rgbaBytes = (frame: VideoFrame) => safeCameraFrameBytes(frame.displayWidth, frame.displayHeight);

/** Converts decoded frames to RGBA and sends them to the main process, one at a time. */
export class FrameOutput {
  readonly #send: (message: WifiDecoderMessage) => void;
  readonly #queue: VideoFrame[] = [];
  #inFlight = false;
  /** Reused for every frame: the main process has the previous frame once it has acknowledged it. */
  #pixels = new Uint8Array();
  #context: OffscreenCanvasRenderingContext2D | null = null;

  constructor(send: (message: WifiDecoderMessage) => void) {
    this.#send = send;
  }

  /** Takes ownership of the frame. */
  add(frame: VideoFrame, recording: boolean): void {
    const queue = this.#queue;
    const total = queue.reduce((sum, waiting) => sum + rgbaBytes(waiting), rgbaBytes(frame));
    if (rgbaBytes(frame) === 0) {
      frame.close();
      this.#send({ type: "error", message: "Invalid decoded Wi-Fi dimensions" });
    } else if (queue.length >= waitingLimit(recording) || (queue.length > 0 && total > MAX_WAITING_BYTES)) {
      frame.close();
      this.#send({ type: "dropped", dropped: 1 });
    } else {
      queue.push(frame);
      void this.#sendNext();
    }
  }

  acknowledge(): void {
    this.#inFlight = false;
    void this.#sendNext();
  }

  dropQueue(): void {
    const frames = this.#queue.splice(0);
    for (const frame of frames) frame.close();
    if (frames.length > 0) this.#send({ type: "dropped", dropped: frames.length });
  }

  async #sendNext(): Promise<void> {
    const frame = this.#inFlight ? undefined : this.#queue.shift();
    if (!frame) return;
    this.#inFlight = true;
    try {
      const { displayWidth: width, displayHeight: height, timestamp } = frame;
      const data = isUntransformed(frame)
        ? await this.#copy(frame).catch(() => this.#draw(frame))
        : this.#draw(frame);
      this.#send({ type: "frame", width, height, data, timestamp });
    } catch {
      this.#inFlight = false;
      this.#send({ type: "error", message: "Could not decode the Wi-Fi video frame" });
      this.dropQueue();
    } finally {
      frame.close();
    }
  }

  async #copy(frame: VideoFrame): Promise<Uint8Array> {
    if (this.#pixels.length !== rgbaBytes(frame)) this.#pixels = new Uint8Array(rgbaBytes(frame));
    const layout = [{ offset: 0, stride: frame.displayWidth * 4 }];
    await frame.copyTo(this.#pixels, { format: "RGBA", colorSpace: "srgb", layout });
    return this.#pixels;
  }

  #draw(frame: VideoFrame): Uint8Array {
    const { displayWidth: width, displayHeight: height } = frame;
    if (this.#context?.canvas.width !== width || this.#context.canvas.height !== height) {
      this.#context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
    }
    if (!this.#context) throw new Error("No 2D context is available");
    this.#context.drawImage(frame, 0, 0, width, height);
    return new Uint8Array(this.#context.getImageData(0, 0, width, height).data.buffer);
  }
}

/** Whether the frame needs no scaling, rotation or flip. */
function isUntransformed(frame: VideoFrame & { rotation?: number; flip?: boolean }): boolean {
  const { visibleRect, displayWidth, displayHeight, rotation, flip } = frame;
  return visibleRect?.width === displayWidth && visibleRect.height === displayHeight && !rotation && !flip;
}
