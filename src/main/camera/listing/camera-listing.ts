/*
 * Builds the list of cameras offered to the user from two sources, the devices of the native
 * capture layer and the Wi-Fi cameras of a collaborator. A scan stops the open camera, initializes
 * the backend, describes every device index, sorts the result, passes it to the scale and vendor
 * collaborators and merges the Wi-Fi cameras last. The current list is shared state: lookups by
 * key and the check for a reconnected device read it, and a Wi-Fi merge can replace it without a
 * new scan. When native enumeration fails, the scan still resolves, with Wi-Fi cameras only and
 * the reason in the diagnostics.
 */
import { type CaptureLayer, resolveKnownCameraDeviceName } from "@quillon/framekit";
import type {
  CameraDescriptor,
  CameraFormat,
  CameraScanDiagnostics,
  CameraType,
} from "../../../shared/contract/camera.ts";
import {
  MAX_CAMERA_FRAME_DIMENSION,
  MAX_CAMERA_FRAME_PIXELS,
  safeCameraFormat,
} from "../../../shared/frame-size.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { safeString } from "../../foundation/utils.ts";
import type { CameraScale, VendorControls, WifiCameraProvider } from "../collaborators.ts";
import { bestCameraFormat } from "../formats/camera-format-selection.ts";
import type { CameraBackend } from "../native/camera-backend.ts";
import type { OpenCamera } from "../open-camera.ts";
import { shouldHideCameraFromApp } from "./camera-device-alias.ts";
import { sortCameras } from "./camera-ranking.ts";
import { emptyCameraListHint, FORMAT_PROBE_FAILED, probeLinuxVideoDevices } from "./linux-video-probe.ts";

/** These units are calibrated at 4:3 only. Any other aspect ratio would have no scale. */
const CAPILLAROSCOPE_PREFERRED_RESOLUTIONS = [
  { width: 2048, height: 1536 },
  { width: 2000, height: 1500 },
  { width: 3840, height: 2160, minimumFrameRate: 59 },
];
/**
 * Caps the rejected formats written to one log entry; the full count is logged beside them.
 */
const LOGGED_FORMATS = 20;
/**
 * The base of each scan record: `#recordScan` spreads its values over this one, so whatever a scan
 * leaves out reads as zero, empty or null. A `timestampMs` of 0 means that no scan has been
 * recorded yet.
 */
const NO_SCAN: CameraScanDiagnostics = {
  timestampMs: 0,
  nativeDeviceCount: 0,
  usableCameraCount: 0,
  skippedDevices: [],
  linuxVideo: null,
  hint: "",
};

const log = createLogger("camera-service");

/** Identifies a camera within one listing. Indexes, and thus keys, change when cameras are plugged in or out. */
export function cameraKey(camera: Partial<CameraDescriptor> | null | undefined): string {
  if (!camera) return "";
  // The first non-empty identifier wins. A device id "usb1" at index 2 gives "usb1::2", so two
  // units that report the same id still get different keys.
  const name =
    safeString(camera.deviceId) || safeString(camera.deviceName) || safeString(camera.name) || "camera";
  return `${name}::${camera.index}`;
}

/**
 * Only the CAPILLAROSCOPE type brings preferred resolutions; for other types the choice is made
 * without any. The result can be undefined, which `#describe` handles by leaving the preferred
 * format out.
 */
export function bestFormat(
  formats: readonly CameraFormat[],
  type: CameraType = "GENERIC",
  preferNativeYuv = false,
): CameraFormat | undefined {
  const preferredResolutions = type === "CAPILLAROSCOPE" ? CAPILLAROSCOPE_PREFERRED_RESOLUTIONS : [];
  return bestCameraFormat(formats, { preferredResolutions, preferNativeYuv });
}

/**
 * The collaborators, narrowed to the members that the listing uses, so a test can supply small
 * stand-alone objects.
 */
interface Needs {
  readonly native: CaptureLayer;
  readonly backend: CameraBackend;
  readonly open: OpenCamera;
  readonly scale: Pick<CameraScale, "recordConnectedCameras">;
  readonly vendor: Pick<
    VendorControls,
    "classifyCamera" | "recordGenericCameraScan" | "refreshNativeDeviceCaches"
  >;
  readonly wifi: Pick<WifiCameraProvider, "includedWifiCameras">;
  stopCamera(): void;
}

/** Finds the cameras that the user can choose from, and the reason when there is none. */
export class CameraListing {
  /**
   * Replaced as a whole by each scan or merge and never changed in place, so an array returned
   * earlier keeps its old contents.
   */
  availableCameras: CameraDescriptor[] = [];
  lastCameraScanDiagnostics = NO_SCAN;
  /**
   * Set once a camera that is not simulated has been listed, and never reset. From then on
   * simulated cameras stay hidden for the life of this object, even after the real one is
   * unplugged.
   */
  #hadRealCamera = false;
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  findCameraByKey(key: string): CameraDescriptor | null {
    return this.availableCameras.find((camera) => camera.key === key) ?? null;
  }

  /** Whether a device has been plugged in again since the last scan. It can be another one, with another scale. */
  isOutdated(key: string | undefined): boolean {
    // A missing or unknown key falls back to the first listed camera, which is the one that ranks
    // best.
    const camera = this.findCameraByKey(key ?? "") ?? this.availableCameras[0];
    if (!camera) return true;
    const { native } = this.#needs;
    // The connection id stored at scan time is compared with the one the layer reports now for the
    // same index. Cameras from other sources are not outdated by this test.
    return (
      camera.source === "native" && native.cameraDeviceConnectionId(camera.index) !== camera.connectionId
    );
  }

  /** Stops the open camera first, because a scan can change every device index. */
  async listCameras(): Promise<CameraDescriptor[]> {
    const { open, scale, vendor } = this.#needs;
    if (open.selectedCamera) this.#needs.stopCamera();
    // The id is checked again after the `await` below, the only point in this method where other
    // code can run and begin another camera operation.
    const operationId = open.beginCameraOperation();

    let nativeDeviceCount: number;
    try {
      nativeDeviceCount = this.#scan();
    } catch (error) {
      log.warn(
        "Native camera enumeration unavailable; Wi-Fi discovery remains available",
        describeError(error),
      );
      // The counts stay at zero, and the error text becomes the hint that explains the missing USB
      // cameras.
      this.#recordScan({ hint: describeError(error).message });
      // Indexes from an earlier scan must not remain on offer once enumeration has failed.
      this.availableCameras = [];
      return this.mergeWifiCameras();
    }

    const skippedDevices: CameraScanDiagnostics["skippedDevices"] = [];
    const cameras: CameraDescriptor[] = [];
    for (let index = 0; index < nativeDeviceCount; index += 1) {
      // Each device has its own `try`, so one that cannot be described costs only its own entry.
      // With three devices, one hidden and one failing, the record shows 3 native devices, 1
      // usable camera and 1 skipped device.
      try {
        const camera = this.#describe(index);
        // Null means deliberately hidden, which is not an error and is not counted as skipped.
        if (camera) cameras.push(camera);
      } catch (error) {
        skippedDevices.push({ index, message: describeError(error).message });
        log.warn(`Skipping device index ${index}`, describeError(error));
      }
    }
    // This also drops the Wi-Fi cameras of the previous list, so the scale and vendor
    // collaborators receive native cameras only. The merge at the end adds the Wi-Fi ones again.
    this.availableCameras = sortCameras(cameras);
    scale.recordConnectedCameras(this.availableCameras);
    vendor.recordGenericCameraScan(this.availableCameras);
    await vendor.refreshNativeDeviceCaches();
    // If this check throws, the diagnostics keep their previous value, although the list already
    // holds the new native cameras.
    open.assertCameraOperationCurrent(operationId);

    const linuxVideo = probeLinuxVideoDevices();
    const messages = skippedDevices.map(({ message }) => message);
    // Only native cameras count here, so a hint can be recorded while Wi-Fi cameras are listed.
    // Off Linux the probe is null and the hint stays empty.
    const hint = linuxVideo && cameras.length === 0 ? emptyCameraListHint(linuxVideo, messages) : "";
    this.#recordScan({
      nativeDeviceCount,
      usableCameraCount: cameras.length,
      skippedDevices,
      linuxVideo,
      hint,
    });
    log.info("Camera scan completed", {
      nativeDeviceCount,
      usableCameraCount: cameras.length,
      skippedDevices: skippedDevices.length,
      hint,
    });
    return this.mergeWifiCameras();
  }

  /** Replaces the listed Wi-Fi cameras with the current ones and keeps the USB cameras. */
  mergeWifiCameras(): CameraDescriptor[] {
    // Dropping the old Wi-Fi entries first makes repeated calls harmless; otherwise each call
    // would add them once more.
    const usbCameras = this.availableCameras.filter(({ source }) => source !== "wifi");
    const cameras = [...usbCameras, ...this.#needs.wifi.includedWifiCameras()];
    // Updated before the filter below, so the call that first sees a real camera already hides the
    // simulated ones. An undefined `simulated` counts as real.
    this.#hadRealCamera ||= cameras.some(({ simulated }) => !simulated);
    // A probe that began before the real camera appeared can still report simulated ones.
    const offered = cameras.filter(({ simulated }) => !simulated || !this.#hadRealCamera);
    this.availableCameras = sortCameras(offered);
    return this.availableCameras;
  }

  /**
   * Returns the device count, or throws when the backend does not start or gives an unusable
   * count; `listCameras` turns either error into a hint.
   */
  #scan(): number {
    const { native } = this.#needs;
    const result = native.cameraInitialize();
    // Zero and positive codes mean success. Negative codes, NaN and values that are not numbers
    // fail.
    if (!(Number.isFinite(result) && result >= 0)) {
      throw new Error(`Camera backend initialization failed with code ${result}`);
    }
    const count = native.cameraDevicesCount();
    // The count bounds the loop in `listCameras`, so -1, 2.5 and NaN are refused, while 0 is a
    // valid empty result.
    if (!Number.isSafeInteger(count) || count < 0) {
      throw new Error("Camera backend returned an invalid device count");
    }
    return count;
  }

  /**
   * Reads everything known about one device. An error from the layer passes to `listCameras`,
   * which skips the device.
   */
  #describe(index: number): CameraDescriptor | null {
    const { native, backend, vendor } = this.#needs;
    // A device without an id is identified by its index as text, so the key never lacks a name
    // part.
    const deviceId = safeString(native.cameraDeviceUniqueId(index)) || String(index);
    const modelId = safeString(native.cameraDeviceModelId(index));
    // Falls back from the name to the model and then to a number that starts at 1: index 0 becomes
    // "Camera 1".
    const reportedName = safeString(native.cameraDeviceName(index)) || modelId || `Camera ${index + 1}`;
    const name = resolveKnownCameraDeviceName(deviceId, reportedName) || reportedName;
    const deviceType = safeString(native.cameraDeviceType?.(index));
    // Tested before the formats are read, so a hidden device is never probed for them.
    if (shouldHideCameraFromApp(backend.cameraBackendName, deviceType, name)) {
      log.info("Ignoring the macOS Desk View companion camera", {
        deviceIndex: index,
        deviceId,
        deviceName: name,
        deviceType,
      });
      return null;
    }

    const camera: CameraDescriptor = {
      source: "native",
      index,
      key: cameraKey({ deviceId, index }),
      name,
      deviceName: name,
      deviceId,
      modelId,
      serialNumber: safeString(native.cameraDeviceSerialNumber(index)),
      connectionId: native.cameraDeviceConnectionId(index),
      formats: this.#safeFormats(index, name),
      type: "GENERIC",
      simulated: native.cameraDeviceIsSimulated?.(index),
    };
    // Classification needs the filled-in descriptor, which is why the type starts as "GENERIC". It
    // must come before the format choice, because the type decides which resolutions are
    // preferred.
    camera.type = vendor.classifyCamera(camera);
    const preferredFormat = bestFormat(camera.formats, camera.type, backend.isDirectShowBackend);
    return preferredFormat ? { ...camera, preferredFormat } : camera;
  }

  /** The backend opens a mode by its index in the unfiltered list, so the indexes are kept. */
  #safeFormats(deviceIndex: number, deviceName: string): CameraFormat[] {
    // The index is attached before filtering. If mode 1 of three is rejected, the remaining ones
    // keep `formatIndex` 0 and 2.
    const offered = this.#readFormats(deviceIndex).map((format, formatIndex) => ({
      ...format,
      formatIndex,
    }));
    const rejected = offered.filter((format) => !safeCameraFormat(format));
    if (rejected.length > 0) {
      log.warn("Camera backend advertised unsafe or malformed formats; ignoring them", {
        deviceIndex,
        deviceName,
        rejectedFormats: rejected.slice(0, LOGGED_FORMATS),
        rejectedCount: rejected.length,
        maximumDimension: MAX_CAMERA_FRAME_DIMENSION,
        maximumPixels: MAX_CAMERA_FRAME_PIXELS,
      });
    }
    // `includes` compares object identity, which works because `rejected` holds the same objects
    // as `offered`.
    return offered.filter((format) => !rejected.includes(format));
  }

  #readFormats(deviceIndex: number) {
    try {
      return this.#needs.native.cameraDeviceFormats(deviceIndex) ?? [];
    } catch (cause) {
      // The prefix lets `emptyCameraListHint` recognize this failure among the messages of skipped
      // devices, so it must stay at the start.
      throw new Error(`${FORMAT_PROBE_FAILED}: ${describeError(cause).message}`, { cause });
    }
  }

  #recordScan(scan: Partial<CameraScanDiagnostics>): void {
    // `scan` is spread last, so its values win over the defaults and the current time.
    this.lastCameraScanDiagnostics = { ...NO_SCAN, timestampMs: Date.now(), ...scan };
  }
}
