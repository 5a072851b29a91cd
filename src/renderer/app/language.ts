import { populateCameraSelect } from "../camera/selects.ts";
import { updateViewerActionButtons } from "../capture/capture-controls.ts";
import { refreshSelectors } from "../capture/selectors.ts";
import { setSessionPath } from "../capture/session-folder.ts";
import { applyLanguageTexts } from "../i18n/apply.ts";
import { state } from "./state.ts";

/** After a change of language: the texts that the markup names, then those that code puts together. */
export function relabelPage() {
  applyLanguageTexts();
  setSessionPath(state.sessionPath);
  populateCameraSelect({ preserveCameraReady: true });
  updateViewerActionButtons();
  refreshSelectors();
}
