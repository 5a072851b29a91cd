import { readFileSync, statSync } from "node:fs";
import { CALIBRATION_MAX_MAGNIFICATION, CALIBRATION_MIN_MAGNIFICATION } from "../../shared/constants.ts";
import type {
  CalibrationFrameResult,
  CalibrationList,
  CalibrationSaveRequest,
  SavedCalibration,
} from "../../shared/contract/calibration.ts";
import type { CameraDescriptor } from "../../shared/contract/camera.ts";
import type { OpenCamera } from "../camera/open-camera.ts";
import type { CaptureFrames } from "../capture/photo/capture-frames.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";
import { isPathWithinRoot } from "../foundation/path-within-root.ts";
import { safeString } from "../foundation/utils.ts";
import type { GScope } from "../microscopes/gscope/gscope.ts";
import type { CalibrationImages } from "./calibration-images.ts";
import { findReferenceById, imageWidthMillimeters, magnificationsMatch } from "./calibration-utils.ts";
import type { CustomCalibrationStore } from "./custom-calibration-store.ts";
import type { Magnification } from "./magnification.ts";

interface Needs {
  readonly open: OpenCamera;
  readonly appVersion: string;
  readonly customCalibrations: CustomCalibrationStore | null;
  readonly images: Pick<CalibrationImages, "writeFrame">;
  readonly frames: Pick<CaptureFrames, "resolveEncodedCaptureFrame" | "resolveCaptureFrame">;
  readonly gscope: Pick<GScope, "readGScopeControlState">;
  readonly magnification: Pick<Magnification, "adoptCalibration" | "forgetCalibration">;
}

const ZOOM_ACTIVE = "Disable G-Scope digital zoom before saving a physical calibration.";
const NO_FRAME = { ok: false, path: "", width: 0, height: 0 };

const refusal = (code: string, message: string) =>
  new ExpectedUserError(message, `APP_ERROR_CALIBRATION_${code}`);

/** The requests of the calibration dialog: take a frame, save a profile, remove one. */
export class CalibrationEditor {
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Writes the newest frame of the running stream to a temporary file. */
  async captureCalibrationFrame(): Promise<CalibrationFrameResult> {
    const { open, frames, images } = this.#needs;
    const failure = (message: string, messageKey: string) => ({ ...NO_FRAME, message, messageKey });
    if (!open.selectedCamera) return failure("No camera selected", "vendorNoCameraSelected");
    const scope = this.#gscopeState(open.selectedCamera);
    // Refused here, too: the zoom can be switched off before the profile is saved.
    if (scope?.digitalZoomActive) return failure(ZOOM_ACTIVE, "appErrorCalibrationGscopeZoomActive");
    const focusPosition = scope?.focusPosition ?? null;
    const frame = frames.resolveEncodedCaptureFrame() ?? frames.resolveCaptureFrame();
    if (!frame) return failure("Could not grab frame for calibration", "calibrationFrameUnavailable");
    return {
      ok: true,
      path: await images.writeFrame(frame),
      width: frame.width,
      height: frame.height,
      focusPosition,
    };
  }

  /**
   * Always creates a new profile. The image is copied to where the page can read it, so it must already lie in one
   * of the `readableFolders`.
   */
  saveCalibration(
    request: Partial<CalibrationSaveRequest>,
    readableFolders: readonly string[],
  ): SavedCalibration {
    const { open, appVersion, magnification } = this.#needs;
    const camera = open.selectedCamera;
    if (!camera || !open.selectedFormat) throw refusal("NO_ACTIVE_CAMERA", "No active camera");
    const store = this.#store();

    const imagePath = safeString(request.imagePath);
    if (!imagePath) throw refusal("MISSING_IMAGE_PATH", "Missing imagePath");
    if (
      !readableFolders.some((folder) => isPathWithinRoot(imagePath, folder)) ||
      !statSync(imagePath).isFile()
    ) {
      throw refusal("IMAGE_NOT_FOUND", "Calibration image not found");
    }
    this.#checkValues(camera, Number(request.magnification), Number(request.distanceMillimeters));
    const { deviceName, deviceId } = camera;
    const reference = store.createReference({
      ...request,
      sourceName: safeString(request.sourceName) || deviceName,
    });
    if (imageWidthMillimeters(reference) === null) throw refusal("NO_LINE", "Draw a calibration line first");

    store.saveCalibration({
      reference,
      jpegBuffer: readFileSync(imagePath),
      appVersion,
      deviceName,
      deviceId,
    });
    return { ...magnification.adoptCalibration(reference.id), savedId: reference.id };
  }

  removeCalibration(requestedId: unknown): CalibrationList {
    const { open, magnification } = this.#needs;
    if (!open.selectedCamera || !open.selectedFormat) throw new Error("No active camera");
    const store = this.#store();
    const id = safeString(requestedId);
    if (!id) throw new Error("Missing calibration id");
    if (findReferenceById(id)) throw new Error("Standard calibration cannot be removed");
    if (!store.removeCalibration(id)) throw new Error("Calibration not found");
    return magnification.forgetCalibration(id);
  }

  #checkValues(camera: CameraDescriptor, magnification: number, distanceMillimeters: number): void {
    if (!(magnification >= CALIBRATION_MIN_MAGNIFICATION && magnification <= CALIBRATION_MAX_MAGNIFICATION)) {
      const range = `between ${CALIBRATION_MIN_MAGNIFICATION} and ${CALIBRATION_MAX_MAGNIFICATION}`;
      throw refusal("INVALID_MAGNIFICATION", `Invalid magnification (must be ${range})`);
    }
    if (!(Number.isFinite(distanceMillimeters) && distanceMillimeters > 0)) {
      throw refusal("INVALID_DISTANCE", "Distance must be a finite number greater than 0 mm.");
    }
    const scope = this.#gscopeState(camera);
    if (scope?.digitalZoomActive) throw refusal("GSCOPE_ZOOM_ACTIVE", ZOOM_ACTIVE);
    if (scope?.magnification && !magnificationsMatch(scope.magnification, magnification)) {
      const message = `The G-Scope is currently at ${scope.magnification}x; save this calibration at that magnification.`;
      throw refusal("GSCOPE_MAGNIFICATION_MISMATCH", message);
    }
  }

  #gscopeState(camera: CameraDescriptor) {
    return camera.type === "GSCOPE" ? this.#needs.gscope.readGScopeControlState() : null;
  }

  #store(): CustomCalibrationStore {
    const store = this.#needs.customCalibrations;
    if (!store) throw new Error("Calibration store is not available");
    return store;
  }
}
