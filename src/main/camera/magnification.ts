import type { CalibrationList } from "../../shared/contract/calibration.ts";

/** The physical scale of the live picture. Nothing measures it yet, so the page is told of none. */
export class Magnification {
  /** JSON text of the payload last sent to the page; null when none was. */
  lastMagnificationPayload: string | null = null;

  refreshMagnification(): void {}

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
