// The worker thread of one recording. It feeds the encoder and finalizes the file independently of the main thread.
import { fdatasync, openSync } from "node:fs";
import { type MessagePort, parentPort, workerData } from "node:worker_threads";
import { RESULT_IO, RESULT_OK } from "../api.ts";
import { CameraSignal } from "../capture/camera-signal.ts";
import { FrameStore } from "../frames/frame-store.ts";
import { finishMp4 } from "./finish-mp4.ts";
import { TICKS_PER_SECOND } from "./matroska.ts";
import { VideoEncoder } from "./video-encoder.ts";
import {
  type ExternalFrame,
  MAX_WAITING_BYTES,
  type RecorderWork,
  RecordingCounters,
} from "./worker-protocol.ts";

const port = parentPort as MessagePort;
const { settings, frames } = workerData as RecorderWork;
const signal = new CameraSignal((workerData as RecorderWork).signal);
const counters = new RecordingCounters((workerData as RecorderWork).counters);
signal.endOnCrash();

let refusal = "";
const encoder = new VideoEncoder(settings, () => signal.running(), finish);
const camera = frames && followCamera(new FrameStore(frames));

// The system caches about half a minute of video. On a USB drive the main thread would wait many seconds for that
// data at the end of the recording, and a power cut would lose it.
const file = openSync(settings.path, "r+");
let isFlushing = false;
const flushing = setInterval(() => {
  if (isFlushing) return;
  isFlushing = true;
  fdatasync(file, () => {
    isFlushing = false;
  });
}, 1000);

port.on("message", (message: ExternalFrame | "stop") => {
  if (message === "stop") {
    // Frames that the camera has delivered until now still belong to the recording.
    camera?.takeFrames();
    end();
  } else {
    const { pixels, format, time } = message;
    encoder.write(pixels, format, time, () => counters.written(time));
  }
});

function end(reason = ""): void {
  refusal ||= reason;
  camera?.leave();
  encoder.end();
}

function finish(encoderFailure: string): void {
  camera?.leave();
  clearInterval(flushing);
  port.close();
  const reason = encoderFailure || refusal;
  try {
    const video = finishMp4(settings.path, settings.frameRate);
    counters.finished(video);
    signal.ended(RESULT_OK, reason || video.failure?.message);
  } catch (error) {
    signal.ended(RESULT_IO, reason || (error as Error).message);
  }
}

/** Reads every frame of the camera until the camera closes. */
function followCamera(store: FrameStore) {
  const spare: Uint8Array[] = [];
  let waitingBytes = 0;
  let next = store.newest + 1;
  let start: number | undefined;

  const takeFrames = () => {
    // While the encoder is behind, frames wait in the ring buffer until the camera overwrites them.
    for (; next <= store.newest && waitingBytes < MAX_WAITING_BYTES; next++) {
      // An encoder that cannot keep up gets every fourth frame until it recovers, which avoids a gap of seconds.
      const isSpared = waitingBytes > MAX_WAITING_BYTES / 2 && next % 4 !== 0;
      const frame = isSpared ? undefined : store.read(next, spare.pop());
      if (!frame) {
        counters.dropped();
        continue;
      }
      const { width, height, data, pixelFormat, timestampMs } = frame;
      if (width !== settings.width || height !== settings.height)
        return end(`The camera now sends ${width} x ${height} pixels`);
      start ??= timestampMs;
      const time = Math.round(((timestampMs - start) * TICKS_PER_SECOND) / 1000);
      waitingBytes += data.length;
      encoder.write(data, pixelFormat, time, () => {
        counters.written(time);
        waitingBytes -= data.length;
        spare.push(data);
      });
    }
  };
  const timer = setInterval(takeFrames, 4);
  return { takeFrames, leave: () => clearInterval(timer) };
}
