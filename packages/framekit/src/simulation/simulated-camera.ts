import { type PixelFormat, RESULT_IO, RESULT_NO_DEVICE } from "../api.ts";
import type { CameraSignal } from "../capture/camera-signal.ts";
import { captureTimeMs, type FrameStore } from "../frames/frame-store.ts";
import { rawFrameToRgba } from "../pixels/raw-frame.ts";
import { type Look, MovingPicture } from "./moving-picture.ts";
import { activeEvent, type SimulationEvent } from "./script.ts";
import { ScriptClock } from "./script-clock.ts";

export interface SimulatedSource {
  kind: "simulated";
  width: number;
  height: number;
  frameRate: number;
  pixelFormat: PixelFormat;
  finger: number;
  events: SimulationEvent[];
  clock: SharedArrayBuffer;
}

export const LOOKS: readonly Exclude<Look, "clear">[] = ["dark", "blurred", "glaring", "pale"];

/** Encoding every frame would use a whole core, and photos need only an occasional JPEG. */
const JPEG_EVERY = 8;

export async function encodeJpeg(
  { width, height, pixelFormat }: Pick<SimulatedSource, "width" | "height" | "pixelFormat">,
  frame: Uint8Array,
) {
  const { default: sharp } = await import("sharp");
  const rgba = rawFrameToRgba(frame, width, height, width, pixelFormat);
  return sharp(rgba, { raw: { width, height, channels: 4 } })
    .jpeg({ quality: 90, optimiseCoding: false })
    .toBuffer();
}

/** Writes a simulated microscope's frames into the frame store. Returns a function that stops it. */
export function runSimulatedCamera(
  source: SimulatedSource,
  frames: FrameStore,
  signal: CameraSignal,
  jpegs?: FrameStore,
): () => void {
  signal.running();
  const { width, height, pixelFormat, events } = source;
  const picture = new MovingPicture(width, height, pixelFormat, source.finger);
  const interval = 1000 / (source.frameRate || 30);
  const clock = new ScriptClock(source.clock);
  let due = performance.now();
  let timer: NodeJS.Timeout;

  const end = (code: number) => {
    clearTimeout(timer);
    signal.ended(code);
  };
  const tick = () => {
    const timestampMs = captureTimeMs();
    const seconds = clock.start();
    // A device that was unplugged and reconnected meanwhile counts as a new one.
    if (events.some((event) => event.do === "unplug" && seconds >= event.at)) return end(RESULT_NO_DEVICE);
    if (activeEvent(events, "fail", seconds)) {
      frames.drop(RESULT_IO);
    } else if (!activeEvent(events, "stall", seconds)) {
      const look = LOOKS.find((name) => activeEvent(events, name, seconds)) ?? "clear";
      const target = frames.claim();
      const length = picture.draw(target, seconds, look);
      if (jpegs && frames.newest % JPEG_EVERY === 0)
        void encodeJpeg(source, target.slice(0, length)).then((jpeg) => {
          jpegs.claim().set(jpeg);
          jpegs.publish({ width, height, pixelFormat, timestampMs }, jpeg.length);
        });
      frames.publish({ width, height, pixelFormat, timestampMs }, length);
    }
    // Like a sensor, keep a fixed rate and do not catch up after a pause.
    due = Math.max(due + interval, performance.now() - interval);
    timer = setTimeout(tick, due - performance.now());
  };
  timer = setTimeout(tick, 0);
  return () => end(0);
}
