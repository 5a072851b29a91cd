// A camera as photos and recordings see it, for tests that change what it says while they run.
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CaptureLayer } from "@quillon/framekit";
import type { MessageBox, ShellWindow } from "@vistrel/shell";
import type { CaptureCamera } from "../src/main/capture/capture-camera.ts";
import type { Clock } from "../src/main/capture/clock.ts";
import type { CameraDescriptor } from "../src/shared/contract/camera.ts";
import type { AppSettings } from "../src/shared/contract/settings.ts";

/**
 * Strips readonly, so that a test can assign fields such as selectedCamera while the code under
 * test holds the same object.
 */
type Writable<T> = { -readonly [K in keyof T]: T[K] };

export interface FakeCamera extends Writable<CaptureCamera> {
  settings: Partial<AppSettings>;
  /**
   * The fake dialog adds each box here and resolves with its index, since push returns the new
   * length: the first box is answered with 0, the second with 1. Emptying the list starts the
   * answers at 0 again.
   */
  boxes: MessageBox[];
  events: unknown[][];
  root: string;
  remove(): void;
}

export const DEVICE: CameraDescriptor = {
  source: "native",
  index: 0,
  key: "scope::0",
  name: "Scope",
  deviceName: "Edge Scope",
  deviceId: " usb-VID_A168&PID_0990-1 ",
  modelId: "",
  formats: [],
  type: "GENERIC",
};

/**
 * The native argument is cast, not filled in: a layer function that the test leaves out is
 * undefined, and calling it throws. The caller owns the temporary folder and has to call remove().
 */
export function fakeCamera(native: Partial<CaptureLayer> = {}): FakeCamera {
  const root = mkdtempSync(join(tmpdir(), "capture-"));
  const folders = { documents: join(root, "documents"), userData: join(root, "user-data") };
  for (const folder of Object.values(folders)) mkdirSync(folder);
  const camera: FakeCamera = {
    settings: { language: "en", cameraMirroring: {}, cameraControls: {} },
    boxes: [],
    events: [],
    root,
    remove: () => rmSync(root, { recursive: true }),
    app: {
      locale: "en-GB",
      folders,
      dialogs: { message: async (box: MessageBox) => camera.boxes.push(box) - 1 },
    } as unknown as CaptureCamera["app"],
    appVersion: "1.2.3",
    mainWindow: { closed: false } as ShellWindow,
    settingsStore: {
      // Reads the field at each call, so a test may also replace the whole settings object.
      get: () => camera.settings as AppSettings,
      // Merges one level deep and in place: a change of cameraControls replaces all of it.
      update: (changes) => Object.assign(camera.settings, changes) as AppSettings,
    },
    localMode: false,
    native: native as CaptureLayer,
    selectedCamera: DEVICE,
    selectedFormat: { width: 640, height: 480, frameRate: 30, type: "NV12", formatIndex: 0 },
    cameraSessionId: 1,
    firstPreviewFrameReceived: true,
    previewDirectViews: [],
    lastMagnificationPayload: null,
    wifiSource: null,
    gscope: null,
    // Asks the argument, not camera.native: a layer assigned later does not change the answer, but
    // a function added to the original object does.
    hasNativePreviewProducer: () => native.cameraPreviewGetLatest !== undefined,
    supportsNativeCameraOutput: () => false,
    hasVideoProcAmp: () => false,
    videoProcAmpGet: () => ({ ok: false, error: "unsupported" }),
    refreshMagnification: () => {},
    listCalibrations: () => ({
      options: [],
      recommendedId: null,
      selectedId: null,
      activeId: null,
      automaticCalibrationAvailable: false,
    }),
    send: (...event) => void camera.events.push(event),
  };
  return camera;
}

/** Time passes only where somebody waits. */
export class StillClock implements Clock {
  time = Date.parse("2026-07-22T12:00:00.000Z");
  waits: number[] = [];
  /** Happens during every wait. */
  meanwhile: () => void = () => {};

  now = () => this.time;
  monotonic = () => this.time;
  /**
   * Concurrent waits add up: wait(100) and wait(200) started together leave the clock 300 ms
   * later, not 200.
   */
  wait = async (ms: number) => {
    this.waits.push(ms);
    // The caller's own synchronous code goes on first, as with a real timer.
    await null;
    // Advances first, so that meanwhile sees the end of the wait.
    this.time += ms;
    this.meanwhile();
  };
}
