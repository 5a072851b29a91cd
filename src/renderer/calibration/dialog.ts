// The calibration dialog: choose an image of a scale, draw a line of known length on it, and save it as a profile.
import { CALIBRATION_MAX_MAGNIFICATION, CALIBRATION_MIN_MAGNIFICATION } from "../../shared/constants.ts";
import type { CalibrationOption } from "../../shared/contract/index.ts";
import { normalizeFocusPosition } from "../../shared/measurement/gscope-optics.ts";
import { fileUrlFromPath } from "../core/addresses.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { currentSelectedCamera, getSelectedCapture, isGScope } from "../core/selection.ts";
import { type PageCapture, state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate, translateSent, translateWithParams } from "../core/translate.ts";
import { shortNumber } from "../core/utilities.ts";
import { openDialog } from "../dialogs/messages.ts";
import type { TextKey } from "../i18n/tables.ts";
import { parsePositiveDecimal } from "./decimal.ts";
import { referenceLine, resizeCalibrationCanvas, setReferenceLine } from "./reference-line.ts";
import { runCalibrationAction, selectedCalibrationOption, storeCalibrationList } from "./selector.ts";

const DEFAULT_MAGNIFICATION = 200;
const DEFAULT_DISTANCE = "1.0";
/** The Smart G-Scope's zoom status without digital zoom. */
const NO_DIGITAL_ZOOM = 1;

interface DialogImage {
  path: string;
  focusPosition?: number | null;
  /** Null if the microscope does not report its magnification. */
  magnification?: number | null;
  /** A profile's stored image: the live frame takes its place when the file cannot be loaded. */
  fallbackToLiveOnError?: boolean;
}

let image: DialogImage | null = null;
/** The profile that the dialog was opened for. The selection can change while the dialog is open. */
let editedProfile: CalibrationOption | undefined;

function setCalibrationStatus(text: string, tone: "normal" | "warning" = "normal") {
  dom.calibrationStatus.textContent = text;
  dom.calibrationStatus.classList.toggle("warning", tone === "warning");
}

const warn = (key: TextKey) => setCalibrationStatus(translate(key), "warning");

async function confirm(question: TextKey): Promise<boolean> {
  const title = translate("calibrationDialogTitle");
  return unwrapResult(await OrbelleDesktopAPI.showConfirmDialog({ title, message: translate(question) }));
}

function selectedPhoto(): PageCapture | null {
  const capture = getSelectedCapture();
  return capture?.path && capture.mediaType !== "video" ? capture : null;
}

/** The magnification that the microscope reports. A profile's magnification is no reading. */
const currentReading = () => (state.magnification?.automatic ? state.magnification.magnification : null);

/** A dial's reading varies a little. An unknown magnification contradicts no other. */
const isSameMagnification = (first?: number | null, second?: number | null) =>
  !first || !second || Math.abs(first / second - 1) < 0.01;

const hasDigitalZoom = (digitalZoomStatus?: number | null) =>
  (digitalZoomStatus ?? NO_DIGITAL_ZOOM) !== NO_DIGITAL_ZOOM;

/** Whether a photo shows the same field of view as the live picture. Any other would give a wrong scale. */
function matchesLivePicture({ metadata }: PageCapture): boolean {
  const { deviceId, magnification, digitalZoomStatus } = metadata;
  // The model is not enough: another microscope of this model can be at another magnification.
  if (deviceId !== currentSelectedCamera()?.deviceId) return false;
  if (hasDigitalZoom(digitalZoomStatus)) return false;
  return isSameMagnification(magnification, state.magnification?.magnification);
}

const showPhoto = ({ path, metadata }: PageCapture) =>
  showImage({ path, focusPosition: metadata.focusPosition, magnification: currentReading() });

function showImage(next: DialogImage | null, { preserveLine = false } = {}) {
  image = next;
  const focus = normalizeFocusPosition(next?.focusPosition);
  dom.calibrationFocusInfo.classList.toggle("hidden", focus === null);
  dom.calibrationFocusInfo.textContent = focus
    ? translateWithParams("calibrationFocusPosition", "", { focus })
    : "";
  // Removed first: the browser would keep showing the previous image, and a line drawn on it would be kept.
  dom.calibrationImage.removeAttribute("src");
  if (next) dom.calibrationImage.src = fileUrlFromPath(next.path);
  setReferenceLine(preserveLine ? referenceLine() : null);
  setCalibrationStatus(translate(next ? "calibrationStatusLoadingImage" : "calibrationStatusNoImageLoaded"));
}

function discardImage() {
  showImage(null);
  void OrbelleDesktopAPI.discardCalibrationImage();
}

async function useCalibrationLiveFrame(options?: { preserveLine: boolean }) {
  const { ok, path, focusPosition, message, messageKey } = unwrapResult(
    await OrbelleDesktopAPI.captureCalibrationFrame(),
  );
  if (ok && path) showImage({ path, focusPosition, magnification: currentReading() }, options);
  else
    setCalibrationStatus(
      translateSent(messageKey, message || translate("calibrationStatusCaptureLiveFailed")),
      "warning",
    );
}

function useCalibrationSelectedPhoto() {
  const photo = selectedPhoto();
  if (!photo) warn("calibrationStatusSelectCapturedFirst");
  else if (matchesLivePicture(photo)) showPhoto(photo);
  else warn("calibrationStatusSelectMatchingPhoto");
}

async function useCalibrationImageFile() {
  const picked = unwrapResult(await OrbelleDesktopAPI.pickCalibrationImage());
  const { path, focusPosition, magnification, digitalZoomStatus } = picked;
  if (!path) setCalibrationStatus(translate("calibrationStatusNoFileSelected"));
  else if (hasDigitalZoom(digitalZoomStatus)) {
    // The picked file has already replaced the shown one.
    discardImage();
    warn("calibrationStatusSelectMatchingPhoto");
  }
  // Without a reading, the number in a photo is that of a profile.
  else showImage({ path, focusPosition, magnification: currentReading() && magnification });
}

async function runInDialog(action: () => Promise<void>, busy: HTMLButtonElement[]) {
  await runCalibrationAction(action, busy, setCalibrationStatus);
  // An image can arrive after the dialog has closed.
  if (!dom.calibrationDialog.open) discardImage();
}

function handleImageError() {
  if (!image?.fallbackToLiveOnError) return warn("calibrationStatusLoadFailed");
  setCalibrationStatus(translate("calibrationStatusLoadFallbackLive"));
  void runInDialog(() => useCalibrationLiveFrame({ preserveLine: true }), []);
}

async function openCalibrationDialog() {
  const { cameraSelectionGeneration } = state;
  const selected = selectedCalibrationOption();
  const profile = selected?.readOnly ? undefined : selected;
  if (profile && !(await confirm("calibrationModifyConfirm"))) return;
  editedProfile = profile;
  const name = profile?.sourceName.trim() || currentSelectedCamera()?.deviceName.trim();
  dom.calibrationSourceName.value = name || translate("calibrationDefaultSourceName");
  dom.calibrationMagnification.value = String(
    (profile ?? state.magnification)?.magnification || DEFAULT_MAGNIFICATION,
  );
  dom.calibrationDistance.value = String(profile?.distanceMillimeters ?? DEFAULT_DISTANCE);
  dom.calibrationDeleteButton.classList.toggle("hidden", !profile);

  const photo = selectedPhoto();
  if (profile?.imagePath) {
    const { imagePath: path, focusPosition } = profile;
    // While a G-Scope reports its magnification, it offers only profiles that were saved at that magnification. In any
    // other case, the user typed the number and may correct it.
    const isReported = isGScope(currentSelectedCamera()) && currentReading() !== null;
    const magnification = isReported ? profile.magnification : null;
    showImage({ path, focusPosition, magnification, fallbackToLiveOnError: true });
  } else if (photo && matchesLivePicture(photo)) showPhoto(photo);
  else await useCalibrationLiveFrame();
  // The image shows the previous camera's field of view.
  if (cameraSelectionGeneration !== state.cameraSelectionGeneration) return discardImage();
  if (profile) setReferenceLine(profile);
  openDialog(dom.calibrationDialog);
}

async function saveCalibrationFromDialog() {
  if (editedProfile && !(await confirm("calibrationModifySaveConfirm"))) return;
  const line = referenceLine();
  const magnification = parsePositiveDecimal(dom.calibrationMagnification.value) ?? 0;
  const distanceMillimeters = parsePositiveDecimal(dom.calibrationDistance.value);
  const { naturalWidth: width, naturalHeight: height } = dom.calibrationImage;
  if (!image) return warn("calibrationStatusNoImageSelected");
  if (!line) return warn("calibrationStatusDrawLineFirst");
  const warnOfMagnification = (valid: string) =>
    setCalibrationStatus(`${translate("calibrationStatusInvalidMagnification")} (${valid}).`, "warning");
  if (!(magnification >= CALIBRATION_MIN_MAGNIFICATION && magnification <= CALIBRATION_MAX_MAGNIFICATION))
    return warnOfMagnification(`${CALIBRATION_MIN_MAGNIFICATION}-${CALIBRATION_MAX_MAGNIFICATION}`);
  // The microscope may have been turned since the image was taken.
  if (!isSameMagnification(image.magnification, magnification))
    return warnOfMagnification(`${shortNumber(image.magnification!)}x`);
  if (distanceMillimeters === null) return warn("calibrationStatusInvalidDistance");
  if (!width || !height) return warn("calibrationStatusImageSizeUnavailable");

  const response = await OrbelleDesktopAPI.saveCalibration({
    imagePath: image.path,
    sourceName: dom.calibrationSourceName.value || translate("calibrationDefaultSourceName"),
    magnification,
    distanceMillimeters,
    width,
    height,
    ...line,
    focusPosition: normalizeFocusPosition(image.focusPosition),
  });
  const { savedId, ...list } = unwrapResult(response);
  storeCalibrationList(list);
  dom.calibrationDialog.close();
  if (list.options.some(({ id }) => id === savedId)) return;
  const message = translate("calibrationSavedForOtherResolution");
  setCameraStatus(message, "warning");
  await OrbelleDesktopAPI.showWarningDialog({ title: translate("calibrationDialogTitle"), message }).catch(
    () => undefined,
  );
}

async function deleteCalibration() {
  const profile = editedProfile;
  if (!profile || !(await confirm("deleteCalibrationConfirm"))) return;
  storeCalibrationList(unwrapResult(await OrbelleDesktopAPI.removeCalibration({ id: profile.id })));
  dom.calibrationDialog.close();
}

export function registerCalibrationDialogEvents() {
  const onClick = (button: HTMLButtonElement, action: () => Promise<void>, busy = [button]) =>
    button.addEventListener("click", () => void runInDialog(action, busy));
  const footer = [dom.calibrationSaveButton, dom.calibrationDeleteButton, dom.calibrationCancelButton];

  dom.openCalibrationDialogButton.addEventListener("click", () => {
    void runCalibrationAction(openCalibrationDialog, [dom.openCalibrationDialogButton], setCameraStatus);
  });
  onClick(dom.calibrationUseLiveButton, () => useCalibrationLiveFrame());
  onClick(dom.calibrationUseFileButton, useCalibrationImageFile);
  onClick(dom.calibrationSaveButton, saveCalibrationFromDialog, footer);
  onClick(dom.calibrationDeleteButton, deleteCalibration, footer);
  dom.calibrationUseSelectedButton.addEventListener("click", useCalibrationSelectedPhoto);
  dom.calibrationCancelButton.addEventListener("click", () => dom.calibrationDialog.close());

  dom.calibrationImage.addEventListener("error", handleImageError);
  dom.calibrationImage.addEventListener("load", () => {
    resizeCalibrationCanvas();
    setCalibrationStatus(translate("calibrationStatusDrawLine"));
  });
  dom.calibrationCanvas.addEventListener("pointerup", () => {
    if (image && referenceLine()) setCalibrationStatus("");
  });
  dom.calibrationDialog.addEventListener("close", discardImage);
}
