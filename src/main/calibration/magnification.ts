import type { CalibrationList, GScopeControlState } from "../../shared/contract/calibration.ts";
import type { CameraScale } from "../camera/collaborators.ts";

/** The physical scale of the live picture. Not implemented yet: no scale is ever reported. */
export class Magnification implements CameraScale {
  /** JSON text of the payload last sent to the page; null when none was. */
  readonly lastMagnificationPayload: string | null = null;

  refreshMagnification(_sample?: GScopeControlState): void {}

  resetCalibrationDefaultSession(): void {}

  resetCameraState(): void {}

  listCalibrations(): CalibrationList {
    return {
      options: [],
      recommendedId: null,
      selectedId: null,
      activeId: null,
      automaticCalibrationAvailable: false,
    };
  }
}
