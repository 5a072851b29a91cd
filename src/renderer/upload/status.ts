// The upload dialog's status line and progress bar.
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError } from "../core/errors.ts";
import { localModeText, translateWithParams } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";
import { dialogState, isStartCaptureDialogMode } from "./dialog-state.ts";

export function setUploadStatus(text: string, tone: "normal" | "warning" = "normal") {
  dom.uploadStatus.textContent = text;
  dom.uploadStatus.classList.toggle("problem", tone === "warning");
  if (dialogState.uploadDialogBusy) dom.uploadProgressLabel.textContent = text;
}

export function showUploadWarning(key: TextKey) {
  setUploadStatus(localModeText(key), "warning");
}

/** Shows the error's text, after the text of `prefix` when one is given. */
export function showUploadError(error: unknown, prefix?: TextKey) {
  const reason = mapFriendlyApiError(error);
  setUploadStatus(prefix ? `${localModeText(prefix)}: ${reason}` : reason, "warning");
}

export function setUploadIdleStatus() {
  setUploadStatus(localModeText(isStartCaptureDialogMode() ? "startCapillaroscopyIdle" : "uploadIdle"));
}

export function showUploadMetadataError(error: unknown) {
  const reason = mapFriendlyApiError(error);
  setUploadStatus(translateWithParams("uploadMetadataError", "", { reason }), "warning");
}

export function setUploadProgress(done: number, total: number) {
  const text = localModeText("uploadProgress", "", { done, total });
  dom.uploadProgressBar.max = Math.max(1, total);
  dom.uploadProgressBar.value = done;
  dom.uploadProgressBar.ariaValueText = text;
  setUploadStatus(text);
}
