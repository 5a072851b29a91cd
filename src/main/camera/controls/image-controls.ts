import type { CaptureLayer, ImageControlNumbers } from "@quillon/framekit";
import { CDS_CONTROL_FLAG_AUTO } from "../../../shared/constants.ts";
import type {
  CameraDescriptor,
  VideoProcAmpControl,
  VideoProcAmpResult,
} from "../../../shared/contract/camera.ts";
import type { OpenCamera } from "../open-camera.ts";

const CDS_OK = 0;
const CDS_ERR_CONTROL_NOT_SUPPORTED = -9;

const PROPERTIES: readonly [keyof ImageControlNumbers, string][] = [
  ["VIDEOPROCAMP_BRIGHTNESS", "Brightness"],
  ["VIDEOPROCAMP_CONTRAST", "Contrast"],
  ["VIDEOPROCAMP_HUE", "Hue"],
  ["VIDEOPROCAMP_SATURATION", "Saturation"],
  ["VIDEOPROCAMP_SHARPNESS", "Sharpness"],
  ["VIDEOPROCAMP_GAMMA", "Gamma"],
  ["VIDEOPROCAMP_COLORENABLE", "Color Enable"],
  ["VIDEOPROCAMP_WHITEBALANCE", "White Balance"],
  ["VIDEOPROCAMP_BACKLIGHTCOMPENSATION", "Backlight Comp."],
  ["VIDEOPROCAMP_GAIN", "Gain"],
];

interface Needs {
  readonly native: CaptureLayer;
  readonly open: OpenCamera;
}

/** The picture settings inside a USB camera: brightness to gain. */
export class ImageControls {
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  hasVideoProcAmp(): boolean {
    return (
      this.#needs.open.selectedCamera?.source === "native" &&
      this.#needs.native.cameraHasVideoProcAmp?.() === true
    );
  }

  listVideoProcAmp(cameraKey: string, sessionId: number): VideoProcAmpControl[] {
    const { index } = this.#requireCameraSession(cameraKey, sessionId);
    return PROPERTIES.flatMap(([constant, name]) => {
      const property = this.#needs.native[constant];
      return Number.isFinite(property) ? [this.#describe(index, property, name)] : [];
    });
  }

  getVideoProcAmp(cameraKey: string, sessionId: number, property: number): VideoProcAmpResult {
    return this.videoProcAmpGet(this.#requireCameraSession(cameraKey, sessionId).index, property);
  }

  setVideoProcAmp(
    cameraKey: string,
    sessionId: number,
    property: number,
    value: number,
    flags: number = CDS_CONTROL_FLAG_AUTO,
  ): VideoProcAmpResult {
    const { index } = this.#requireCameraSession(cameraKey, sessionId);
    return this.videoProcAmpSet(index, property, value, flags);
  }

  videoProcAmpSet(deviceIndex: number, property: number, value: number, flags: number): VideoProcAmpResult {
    const error = failureOf(this.#needs.native.cameraVideoProcAmpSet?.(deviceIndex, property, value, flags));
    return error ? { ok: false, error } : { ok: true };
  }

  videoProcAmpGet(deviceIndex: number, property: number): VideoProcAmpResult {
    const read = this.#needs.native.cameraVideoProcAmpGet?.(deviceIndex, property);
    const error = failureOf(read);
    return error
      ? { ok: false, value: 0, flags: 0, error }
      : { ok: true, value: read!.value, flags: read!.flags };
  }

  #describe(deviceIndex: number, property: number, name: string): VideoProcAmpControl {
    const range = this.#needs.native.cameraVideoProcAmpRange?.(deviceIndex, property);
    if (!range || failureOf(range)) {
      return { property, name, min: 0, max: 0, step: 0, default: 0, value: 0, flags: 0, supported: false };
    }
    const { min, max, step, default: standard } = range;
    const read = this.videoProcAmpGet(deviceIndex, property);
    const { value, flags } = read.ok ? read : { value: standard, flags: CDS_CONTROL_FLAG_AUTO };
    return {
      property,
      name,
      min,
      max,
      step,
      default: standard,
      value: value!,
      flags: flags!,
      supported: true,
    };
  }

  /** A request made for a camera that has since been stopped or switched must not reach another one. */
  #requireCameraSession(cameraKey: string, sessionId: number): CameraDescriptor {
    const { selectedCamera, cameraSessionId } = this.#needs.open;
    if (!selectedCamera) throw new Error("No active camera");
    if (selectedCamera.key !== cameraKey || cameraSessionId !== sessionId) {
      throw new Error("This camera operation is stale because the selected device changed");
    }
    if (selectedCamera.source === "wifi")
      throw new Error("USB camera controls are unavailable for a Wi-Fi camera");
    return selectedCamera;
  }
}

function failureOf(answer: { result: number } | undefined): VideoProcAmpResult["error"] {
  if (answer?.result === CDS_OK) return undefined;
  return !answer || answer.result === CDS_ERR_CONTROL_NOT_SUPPORTED ? "unsupported" : "io-error";
}
