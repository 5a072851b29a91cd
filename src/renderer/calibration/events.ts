import { dom } from "../core/dom.ts";
import { onPageEvent } from "../core/page-events.ts";
import { NO_CALIBRATIONS } from "../core/state.ts";
import { registerCalibrationDialogEvents } from "./dialog.ts";
import { registerReferenceLineEvents } from "./reference-line.ts";
import {
  chooseCalibration,
  refreshCalibrationOptions,
  storeCalibrationList,
  syncCalibrationPreviewDimensions,
} from "./selector.ts";

export function registerCalibrationEvents() {
  onPageEvent("cameraChanging", () => {
    // A line drawn on one camera's frame must not become the next camera's scale.
    dom.calibrationDialog.close();
    storeCalibrationList(NO_CALIBRATIONS);
  });
  onPageEvent("cameraOpened", refreshCalibrationOptions);
  onPageEvent("previewFrameReceived", syncCalibrationPreviewDimensions);
  dom.calibrationSelect.addEventListener("change", () => void chooseCalibration());
  registerCalibrationDialogEvents();
  registerReferenceLineEvents();
}
