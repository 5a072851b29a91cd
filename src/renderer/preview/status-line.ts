import type { CameraDescriptor } from "../../shared/contract/index.ts";
import { dom } from "../app/dom.ts";
import { CAMERA_TYPE_GSCOPE, state } from "../app/state.ts";
import { safeString } from "../app/utilities.ts";
import { translate, translateWithParams } from "../i18n/translate.ts";

/** The controls of a Smart G-Scope, and the sizes at which it can measure, are its own. */
export const isGScope = (camera: CameraDescriptor | null) =>
  safeString(camera?.type).toUpperCase() === CAMERA_TYPE_GSCOPE;

export type Tone = "normal" | "warning" | "error";

const TONE_COLORS: Readonly<Record<Tone, string>> = { normal: "", warning: "#b45309", error: "var(--bad)" };
/** How long a notice stays over the picture; an error stays until the next message. */
const NOTICE_MS: Readonly<Record<Tone, number>> = {
  normal: 4000,
  warning: 8000,
  error: Number.POSITIVE_INFINITY,
};

let noticeTimer: ReturnType<typeof setTimeout> | undefined;

function showCameraNotice(text: string, tone: Tone) {
  clearTimeout(noticeTimer);
  const title = placeholderTitle().textContent;
  const details = placeholderText().textContent;
  const saidByPlaceholder =
    !dom.previewPlaceholder.classList.contains("hidden") &&
    [title, details, `${title}: ${details}`].includes(text);
  dom.cameraNotice.className = `over notice ${tone}`;
  dom.cameraNotice.classList.toggle("hidden", !text);
  dom.cameraNotice.classList.toggle("said-by-placeholder", saidByPlaceholder);
  dom.cameraNotice.querySelector(".label")!.textContent = text;
  if (Number.isFinite(NOTICE_MS[tone]))
    noticeTimer = setTimeout(() => endCameraNotice(tone), NOTICE_MS[tone]);
}

/** A warning leaves the picture free after a while. Where there is no picture, it may well be the reason, and stays. */
function endCameraNotice(tone: Tone) {
  if (tone === "warning" && !dom.previewPlaceholder.classList.contains("hidden"))
    dom.cameraNotice.classList.add("lasting");
  else hideCameraNotice();
}

export function hideCameraNotice() {
  clearTimeout(noticeTimer);
  dom.cameraNotice.classList.add("hidden");
}

/** Says something about the camera or a capture. Other code reads the line's text back to see what it may replace. */
export function setCameraStatus(text: string, tone: Tone = "normal") {
  dom.cameraStatus.textContent = text;
  dom.cameraStatus.style.color = TONE_COLORS[tone];
  // The picture itself shows that it streams.
  if (text === state.lastStreamingStatus) hideCameraNotice();
  else showCameraNotice(text, tone);
}

/** The state of rest, to which the line returns when a warning is over. */
export function setStreamingStatus(text: string) {
  state.lastStreamingStatus = text || translate("cameraStatusStreaming");
  setCameraStatus(state.lastStreamingStatus);
}

/** The failures of one kind of action: an old one must not stand over what has been saved since. */
export function failureStatus() {
  let shown = "";
  return {
    show(text: string) {
      shown = text;
      setCameraStatus(text, "error");
    },
    /** The action went well this time. */
    end() {
      if (shown && dom.cameraStatus.textContent === shown)
        setCameraStatus(state.cameraReady ? state.lastStreamingStatus : "");
      shown = "";
    },
  };
}

export function currentSelectedCamera() {
  return state.cameras.find((camera) => camera.key === state.selectedCameraKey) ?? null;
}

const VENDOR_LIBRARIES = {
  DINO_LITE: ["dinoLite", "Dino-Lite"],
  GSCOPE: ["gscope", "G-Scope"],
  CAPILLAROSCOPE: ["capillaroscope", "Capillaroscope"],
} as const;

/** What is missing for the selected microscope when its maker's library did not load. */
export function selectedVendorBindingWarning(): string | null {
  const camera = currentSelectedCamera();
  const type = camera?.type.toUpperCase();
  if (!camera || camera.source === "wifi" || !type || !Object.hasOwn(VENDOR_LIBRARIES, type)) return null;
  const [entry, vendor] = VENDOR_LIBRARIES[type as keyof typeof VENDOR_LIBRARIES];
  const library = state.nativeDiagnostics?.[entry];
  if (library?.ok !== false) return null;
  const text = translateWithParams("vendorBindingsUnavailable", "", { vendor });
  return library.reason ? `${text}: ${library.reason}` : text;
}

/** Shows the warning kept for this opening of the camera, if there is one, in place of the streaming text. */
export function applyVendorBindingWarningIfAny(): boolean {
  if (currentSelectedCamera()?.source === "wifi") {
    state.lastVendorBindingWarning = null;
    return false;
  }
  state.lastVendorBindingWarning ||= selectedVendorBindingWarning();
  if (!state.lastVendorBindingWarning) return false;
  setCameraStatus(state.lastVendorBindingWarning, "warning");
  return true;
}

const placeholderTitle = () =>
  dom.previewPlaceholder.querySelector<HTMLElement>(".preview-placeholder-title")!;
const placeholderText = () => dom.previewPlaceholder.querySelector<HTMLElement>(".preview-placeholder-text")!;

/** A text that is a key's own follows later changes of the language. */
function writeFollowing(
  element: HTMLElement,
  text: string,
  keys: readonly Parameters<typeof translate>[0][],
) {
  const key = keys.find((candidate) => translate(candidate) === text);
  element.textContent = text;
  if (key) element.dataset.i18n = key;
  else delete element.dataset.i18n;
  return key;
}

function fillPlaceholder(title: string, text: string, lost: boolean) {
  const key = writeFollowing(placeholderText(), text, [
    "previewNoCamera",
    "previewWaitingCamera",
    "cameraStatusDisconnected",
    "cameraStatusFirstFrameTimeout",
    "cameraStatusStopped",
  ]);
  writeFollowing(placeholderTitle(), title, ["cameraStatusNoCamerasDetected", "cameraStatusGenericError"]);
  dom.previewPlaceholder.ariaLive = lost ? "assertive" : "polite";
  dom.previewPlaceholder.classList.remove("hidden");
  dom.previewPlaceholder.classList.toggle("lost", lost);
  dom.previewPlaceholder.classList.toggle("connecting", key === "previewWaitingCamera");
}

/** Covers the picture while there is none to show. */
export function showPreviewPlaceholder(text: string) {
  const noCameras = state.cameras.length === 0 && text === translate("previewNoCamera");
  fillPlaceholder(noCameras ? translate("cameraStatusNoCamerasDetected") : "", text, false);
}

/** Covers the last picture of a camera that is gone, so that nobody takes it for live, and says what happened. */
export function showCameraLost(text: string) {
  fillPlaceholder(translate("cameraStatusGenericError"), text, true);
}

/** For a frame that is shown. One that was still on its way when its camera was lost does not bring it back. */
export function hidePreviewPlaceholder() {
  const { classList } = dom.previewPlaceholder;
  if (!classList.contains("lost")) classList.add("hidden");
}
