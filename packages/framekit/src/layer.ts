/*
 * Joins a device backend with the capture, preview, recorder and pixel code behind one object of
 * camera calls. Its functions share the device list of the last scan, the open cameras by index
 * and the last error text. `cameraInitialize` has to come first because the list starts empty;
 * `cameraStartCapture` then opens a camera, and previews and frame grabs work only on an open one.
 * Most trouble is returned as a numeric code with its text kept for `getLastError`, but an unknown
 * device index throws in the calls that look up a device.
 */
import * as api from "./api.ts";
import type { CameraDevice, ImageControls } from "./backend.ts";
import { OpenCamera } from "./capture/open-camera.ts";
import { Preview } from "./capture/preview.ts";
import { chooseBackend } from "./choose-backend.ts";
import type { StoredFrame } from "./frames/frame-store.ts";
import { frameLayout } from "./frames/layout.ts";
import { scaleToFit } from "./frames/scale.ts";
import { rawFrameToRgba } from "./pixels/raw-frame.ts";
import { swapRedBlueRgbaInPlace } from "./pixels/rgba.ts";
import { openRecorder } from "./recorder/recorder.ts";

/**
 * `preview` is missing until a preview is started. Stopping the camera removes the whole entry, so
 * a preview has to be started again after every capture start.
 */
interface OpenDevice {
  device: CameraDevice;
  camera: OpenCamera;
  preview?: Preview;
}

/**
 * Spread into the larger refusals below, so a caller gets the full set of fields even without
 * controls.
 */
const NO_CONTROL = { result: api.RESULT_NOT_SUPPORTED };

/** Creates the capture layer. No device is opened and no process is started until requested. */
export function openCaptureLayer(options: api.CaptureLayerOptions = {}): api.CaptureLayer {
  const backend = chooseBackend(options.simulation);
  let devices: CameraDevice[] = [];
  // Kept from the scan so that `cameraDevicesCount` can throw it later.
  let scanFailure: unknown;
  let lastError = "";
  /** By device index. */
  const open = new Map<number, OpenDevice>();

  // Closing an index that is not open succeeds. The entry is removed before the camera is stopped,
  // so the index counts as closed even when the camera does not let go and `RESULT_BUSY` is
  // returned.
  const stop = (i: number): number => {
    const opened = open.get(i);
    if (!opened) return api.RESULT_OK;
    open.delete(i);
    // Pairs with `cameraStartCapture`, which adds the listener for the first open camera, so at
    // most one is registered per layer.
    if (open.size === 0) process.off("exit", stopAll);
    if (opened.camera.stop()) return api.RESULT_OK;
    return fail(api.RESULT_BUSY, `${opened.device.name} did not let go in time`);
  };
  // Also the `exit` listener of the process, where Node runs synchronous work only. One camera
  // that does not let go does not keep the others from being stopped.
  const stopAll = () => {
    for (const i of [...open.keys()]) stop(i);
  };
  // Returns the code so that a caller can record the reason and return in one statement. The
  // recorder gets this function too and so shares `lastError`.
  const fail = (code: number, reason: string): number => {
    lastError = reason;
    return code;
  };
  const deviceAt = (i: number): CameraDevice => {
    const device = devices[i];
    if (!device) throw new RangeError(`There is no camera ${i}`);
    return device;
  };
  // Looks in the device list, not among the open cameras, so controls can be used without a
  // capture.
  const control = <T extends { result: number }>(
    i: number,
    refused: T,
    work: (controls: ImageControls) => T,
  ): T => {
    const controls = devices[i]?.controls;
    if (!controls) return refused;
    try {
      return work(controls);
    } catch (error) {
      // A photo must not fail because its image controls cannot be read.
      return { ...refused, result: fail(api.RESULT_IO, String(error)) };
    }
  };
  /** Works on the newest frame in place. */
  const withNewest = <T>(i: number, work: (frame: StoredFrame) => T): T | { result: number } => {
    // The checks go from the most to the least serious: not open, then lost with its own code and
    // reason, then merely no current frame. An old frame is withheld instead of passed off as the
    // present picture.
    const camera = open.get(i)?.camera;
    if (!camera) return { result: api.RESULT_NO_DEVICE };
    if (camera.lost) return { result: fail(camera.lost, camera.reason) };
    const done = camera.isCurrent() ? camera.frames.use(camera.frames.newest, work) : undefined;
    return done ?? { result: api.RESULT_NO };
  };
  const grabRaw = (frame: StoredFrame) => {
    const { bytesPerRow } = frameLayout(frame.pixelFormat, frame.width, frame.height);
    // The copy is needed because `frame.data` belongs to the frame store. It must come after the
    // spread, which would otherwise put the stored data back.
    return { result: 0, ...frame, data: frame.data.slice(), bytesPerRow };
  };
  const grabRgba = (frame: StoredFrame) => {
    const { width, height, sequence, timestampMs } = frame;
    const { bytesPerRow } = frameLayout(frame.pixelFormat, width, height);
    // No buffer is passed for reuse, so the result is newly allocated and independent of the
    // stored frame.
    const data = rawFrameToRgba(frame.data, width, height, bytesPerRow, frame.pixelFormat);
    const pixelFormat = "rgba" as const;
    return { result: 0, data, width, height, bytesPerRow: width * 4, pixelFormat, sequence, timestampMs };
  };
  // The swap in place touches only the new buffer from `grabRgba`, never the stored frame.
  const grabBgra = (frame: StoredFrame) => {
    const grabbed = grabRgba(frame);
    swapRedBlueRgbaInPlace(grabbed.data, grabbed.width, grabbed.height);
    return { ...grabbed, pixelFormat: "bgra" as const };
  };

  // Members listed later replace vendor or recorder members of the same name. The recorder gets a
  // function, so it finds the camera when it asks. A `Map` keeps insertion order and a restart
  // inserts its entry anew, so the last value is the most recently started camera.
  return {
    ...backend.vendor,
    ...openRecorder(() => [...open.values()].at(-1)?.camera.frames, fail),

    RESULT_NO: api.RESULT_NO,
    STATUS_AUTHORIZED: api.STATUS_AUTHORIZED,
    VIDEOPROCAMP_BRIGHTNESS: 0,
    VIDEOPROCAMP_CONTRAST: 1,
    VIDEOPROCAMP_HUE: 2,
    VIDEOPROCAMP_SATURATION: 3,
    VIDEOPROCAMP_SHARPNESS: 4,
    VIDEOPROCAMP_GAMMA: 5,
    VIDEOPROCAMP_COLORENABLE: 6,
    VIDEOPROCAMP_WHITEBALANCE: 7,
    VIDEOPROCAMP_BACKLIGHTCOMPENSATION: 8,
    VIDEOPROCAMP_GAIN: 9,

    // The backend is built in: there is no library to load.
    loadCameraBackend: () => true,
    wifiNetworks: backend.wifiNetworks,
    cameraInitialize() {
      // A scan can change the indexes, so no device may stay open under its old index.
      stopAll();
      scanFailure = undefined;
      try {
        // The new list gives the indexes their meaning for all later calls.
        devices = backend.scan();
      } catch (error) {
        // Reported by `cameraDevicesCount`: a failure here would keep the program from starting.
        devices = [];
        scanFailure = error;
        fail(api.RESULT_IO, String(error));
      }
      return api.RESULT_OK;
    },
    cameraBackend: () => backend.name,
    cameraLoadPath: () => backend.path,
    getLastError: () => lastError,
    // The layer decodes JPEG frames itself, regardless of the installed libraries.
    loadTurboJpeg: () => backend.decodesJpeg,

    cameraDevicesCount() {
      if (scanFailure) throw scanFailure;
      return devices.length;
    },
    // This and the following lookups throw a `RangeError` for an index outside the last scan.
    cameraDeviceUniqueId: (i) => deviceAt(i).uniqueId,
    cameraDeviceModelId: (i) => deviceAt(i).modelId,
    cameraDeviceSerialNumber: (i) => deviceAt(i).serialNumber,
    cameraDeviceConnectionId: (i) => deviceAt(i).connectionId,
    cameraDeviceName: (i) => deviceAt(i).name,
    cameraDeviceType: (i) => deviceAt(i).type,
    cameraDeviceIsSimulated: (i) => deviceAt(i).simulated === true,
    // The order must stay that of `formats()`, because a position in this list is the
    // `formatIndex` of `cameraStartCapture`.
    cameraDeviceFormats: (i) =>
      deviceAt(i)
        .formats()
        .map(({ width, height, frameRate, type }) => ({ width, height, frameRate, type })),
    cameraHasVideoCaptureAuth: () => (backend.authorized ? api.STATUS_AUTHORIZED : 0),
    cameraAskVideoCaptureAuth() {
      // The system itself asks the user when the camera is opened.
    },

    cameraStartCapture(i, width, height, formatIndex, nativeOutput) {
      // Closes an earlier capture of the same index, including its preview. The error text is
      // cleared afterwards, so a complaint from this stop does not outlast it.
      stop(i);
      lastError = "";
      const device = deviceAt(i);
      const mode = device.formats()[formatIndex];
      // Index and size must agree. An index outside the list gives no mode, and its undefined
      // width fails the same test.
      if (mode?.width !== width || mode.height !== height)
        return fail(
          api.RESULT_NOT_SUPPORTED,
          `${device.name} has no mode ${formatIndex} of ${width}x${height}`,
        );
      const output = device.output(formatIndex, nativeOutput);
      // A number instead of an output is the device's refusal code, passed on unchanged.
      if (typeof output === "number") return fail(output, `${device.name} refused ${mode.type}`);
      const camera = OpenCamera.start(output);
      if (open.size === 0) process.on("exit", stopAll);
      // Stored even if the camera is already lost, because `stop` below finds it through this map.
      open.set(i, { device, camera });
      if (!camera.lost) return api.RESULT_OK;
      const code = fail(camera.lost, camera.reason);
      stop(i);
      return code;
    },
    cameraStopCapture: stop,
    cameraFrameInfo: (i) => open.get(i)?.camera.info,

    cameraPreviewStart(i, maxWidth, maxHeight, fps, slots) {
      const opened = open.get(i);
      if (!opened) return fail(api.RESULT_NO_DEVICE, `Camera ${i} is not open`);
      // Replaces any earlier preview of this camera; the capture itself goes on.
      opened.preview = new Preview(opened.camera, maxWidth, maxHeight, fps, slots);
      return api.RESULT_OK;
    },
    cameraPreviewIsDirect: () => [...open.values()].some(({ preview }) => preview?.isDirect),
    cameraPreviewStop(i) {
      const opened = open.get(i);
      // Only the preview ends. The camera stays open, so full frames can still be grabbed.
      if (opened) opened.preview = undefined;
      return api.RESULT_OK;
    },
    cameraPreviewGetLatest(i, afterSequence, destination) {
      const opened = open.get(i);
      if (!opened?.preview) return { result: api.RESULT_NO_DEVICE };
      const { camera, preview } = opened;
      // The counters are included even when the camera is lost.
      if (camera.lost) return { result: fail(camera.lost, camera.reason), ...preview.counters() };
      return preview.latest(afterSequence, destination);
    },
    cameraPreviewNext: (i, timeoutMs) => open.get(i)?.camera.frames.next(timeoutMs),
    cameraPreviewReleaseDirectSlot(i, slot, sequence) {
      // Does nothing if the camera or its preview is already gone, so a late release is harmless
      // and still returns `RESULT_OK`.
      open.get(i)?.preview?.release(slot, sequence);
      return api.RESULT_OK;
    },
    cameraPreviewReleaseAllDirectSlots(i) {
      open.get(i)?.preview?.releaseAll();
      return api.RESULT_OK;
    },
    // Scaling comes before the conversion, so only the pixels of the smaller picture are
    // converted.
    cameraGrabFrameRgba: (i, maxWidth, maxHeight) =>
      withNewest(i, (frame) => grabRgba(scaleToFit(frame, maxWidth, maxHeight))),
    cameraPreviewGetLatestQualityFrame: (i, lastSequence) =>
      withNewest(i, (frame) => (frame.sequence > lastSequence ? grabRaw(frame) : { result: api.RESULT_NO })),
    cameraGrabFrame: (i) => withNewest(i, grabBgra),
    cameraGrabRawFrame: (i) => withNewest(i, grabRaw),

    cameraGrabEncodedFrame(i) {
      const camera = open.get(i)?.camera;
      const jpegs = camera?.jpegs;
      // JPEGs have their own store with its own newest frame, which may be absent. A closed or
      // lost camera is not told apart here: without a current JPEG the result is `RESULT_NO`.
      const frame = jpegs && camera.isCurrent(jpegs) ? jpegs.read(jpegs.newest) : undefined;
      if (!frame) return { result: api.RESULT_NO };
      const { data, width, height, sequence, timestampMs } = frame;
      return { result: 0, mimeType: "image/jpeg", data, width, height, sequence, timestampMs };
    },

    // Reads the device list, so the button works without a capture. The time of the press doubles
    // as the pressed state.
    cameraButtonPressed: (i) => (devices[i]?.buttonDownSince?.() ? 1 : 0),
    cameraButtonTimestamp: (i) => devices[i]?.buttonDownSince?.() ?? 0,

    // Counts open cameras only, whereas the three calls below accept any listed device.
    cameraHasVideoProcAmp: () => [...open.values()].some(({ device }) => device.controls),
    cameraVideoProcAmpRange: (i, property) =>
      control(i, { ...NO_CONTROL, min: 0, max: 0, step: 0, default: 0, caps: 0 }, (c) => c.range(property)),
    cameraVideoProcAmpGet: (i, property) =>
      control(i, { ...NO_CONTROL, value: 0, flags: 0 }, (c) => c.get(property)),
    cameraVideoProcAmpSet: (i, property, value, flags) =>
      control(i, NO_CONTROL, (c) => c.set(property, value, flags)),
  };
}
