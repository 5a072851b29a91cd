import { dom } from "./dom.ts";
import { isPreviewPlaceholderShown, previewPlaceholderShows } from "./preview-placeholder.ts";
import { state } from "./state.ts";
import { translate } from "./translate.ts";

export type Tone = "normal" | "warning" | "error";

const TONE_COLORS: Readonly<Record<Tone, string>> = { normal: "", warning: "#b45309", error: "var(--bad)" };
/** How long a notice stays over the picture; an error stays until the next message. */
const NOTICE_MS: Readonly<Record<Tone, number>> = {
  normal: 4000,
  warning: 8000,
  error: Number.POSITIVE_INFINITY,
};

let statusTone: Tone = "normal";
let noticeTimer: ReturnType<typeof setTimeout> | undefined;
let standingWarning = "";
let latestFailure = "";
/** Reported without a live picture. The messages of a camera that is being opened replace it before it can be read. */
let unreadWarning = "";

function renderCameraNotice(text: string, tone: Tone) {
  dom.cameraNotice.className = `over notice ${tone}`;
  dom.cameraNotice.classList.toggle("hidden", !text);
  dom.cameraNotice.classList.toggle("repeats-placeholder", previewPlaceholderShows(text));
  dom.cameraNotice.querySelector(".label")!.textContent = text;
}

/** Shows a notice without changing the status line. An error in the status line returns when the notice ends. */
export function showCameraNotice(text: string, tone: Tone) {
  clearTimeout(noticeTimer);
  renderCameraNotice(text || standingWarning, text ? tone : "warning");
  if (text && Number.isFinite(NOTICE_MS[tone]))
    noticeTimer = setTimeout(() => noticeTimedOut(text, tone), NOTICE_MS[tone]);
}

/** A warning times out over a live picture. Without a picture the warning may be the explanation, so it stays. */
function noticeTimedOut(text: string, tone: Tone) {
  if (text === unreadWarning) unreadWarning = "";
  if (tone === "warning" && !standingWarning && isPreviewPlaceholderShown())
    dom.cameraNotice.classList.add("lasting");
  else endCameraNotice(text);
}

/** Ends the notice if it still shows this text. */
export function endCameraNotice(text: string) {
  if (!text || dom.cameraNotice.querySelector(".label")!.textContent !== text) return;
  if (isErrorShown()) showCameraNotice(dom.cameraStatus.textContent!, "error");
  else hideCameraNotice();
}

/** Sets a warning that does not time out, and that returns when a later notice ends. "" removes the warning. */
export function setStandingWarning(text: string) {
  const previous = standingWarning;
  standingWarning = text;
  endCameraNotice(previous);
}

export function hideCameraNotice() {
  showCameraNotice("", "normal");
}

/**
 * Sets the status line and shows the text as a notice over the preview. Other code reads the line's text back to
 * decide whether it may be replaced.
 */
export function setCameraStatus(text: string, tone: Tone = "normal") {
  dom.cameraStatus.textContent = text;
  dom.cameraStatus.style.color = TONE_COLORS[tone];
  statusTone = tone;
  // The streaming text needs no notice: the live picture is evidence enough.
  if (text === state.lastStreamingStatus) hideCameraNotice();
  else showCameraNotice(text, tone);
}

/** Whether the status line shows an error. A warning that passes must not replace it. */
export const isErrorShown = () => statusTone === "error";

/**
 * Sets the idle text, which the status line shows again when a warning clears. It does not replace a failure, or a
 * warning that nobody could read.
 */
export function setStreamingStatus(text: string) {
  state.lastStreamingStatus = text || translate("cameraStatusStreaming");
  const isFailureShown = latestFailure !== "" && dom.cameraStatus.textContent === latestFailure;
  if (unreadWarning) setCameraStatus(unreadWarning, "warning");
  else if (!isFailureShown) setCameraStatus(state.lastStreamingStatus);
  unreadWarning = "";
}

/** Error status of one kind of action, cleared by the next success of that action. */
export function failureStatus() {
  let shown = "";
  return {
    show(text: string, tone: Tone = "error") {
      shown = text;
      latestFailure = text;
      unreadWarning = tone === "warning" && !state.cameraReady ? text : "";
      setCameraStatus(text, tone);
    },
    /** Call after a success. Clears the error if the status line still shows it. */
    end() {
      if (shown && dom.cameraStatus.textContent === shown)
        setCameraStatus(state.cameraReady ? state.lastStreamingStatus : "");
      shown = "";
    },
  };
}

/** Forgets the warning if the status line still shows it; true when the caller should restore the streaming text. */
export function clearWarning(warning: "lastMagnificationWarning" | "lastQualityStatusWarning"): boolean {
  if (!state[warning] || dom.cameraStatus.textContent !== state[warning]) return false;
  state[warning] = null;
  return true;
}
