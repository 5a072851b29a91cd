// The worker thread of one open camera. It owns the device and fills the frame store until it is stopped.
import { parentPort, workerData } from "node:worker_threads";
import { runCameraProcess } from "../engine/camera-process.ts";
import { FrameStore } from "../frames/frame-store.ts";
import { runSimulatedCamera } from "../simulation/simulated-camera.ts";
import { CameraSignal } from "./camera-signal.ts";
import type { CameraWork } from "./open-camera.ts";

const { frames, jpegs, signal, source } = workerData as CameraWork;
const store = new FrameStore(frames);
const jpegStore = jpegs && new FrameStore(jpegs);
const state = new CameraSignal(signal);
state.endOnCrash();

const stop =
  source.kind === "simulated"
    ? runSimulatedCamera(source, store, state, jpegStore)
    : runCameraProcess(source, store, state, jpegStore);

parentPort!.once("message", () => {
  stop();
  parentPort!.close();
});
