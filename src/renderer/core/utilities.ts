import type { ClientErrorReport, TemporaryCaptureCloseState } from "../../shared/contract/index.ts";
import { mapFriendlyApiError } from "./errors.ts";
import { type PageCapture, state } from "./state.ts";

type ActionResult<T> = { ok: true; value: T } | { ok: false };

/** Runs a user action with its buttons disabled. A failure is shown in a native warning dialog. */
export async function runUiAction<T>(
  action: () => T | Promise<T>,
  options: {
    buttons?: readonly HTMLButtonElement[];
    title: string;
    message: string;
    onError?: (text: string) => void;
  },
): Promise<ActionResult<T>> {
  const buttons = (options.buttons ?? []).map((button) => ({ button, disabled: button.disabled }));
  for (const { button } of buttons) button.disabled = true;
  try {
    return { ok: true, value: await action() };
  } catch (error) {
    const detail = mapFriendlyApiError(error);
    options.onError?.(detail);
    const { title, message } = options;
    // If the dialog cannot be shown, the caller's status line still has the text.
    await OrbelleDesktopAPI.showWarningDialog({ title, message, detail }).catch(() => undefined);
    return { ok: false };
  } finally {
    for (const { button, disabled } of buttons) button.disabled = disabled;
  }
}

/** Whether the capture belongs to a submission rather than to the session folder. */
function isDirectUploadCapture(capture: PageCapture | null | undefined): boolean {
  if (!capture) return false;
  return (
    capture.storageMode === "temporary" ||
    safeString(capture.remoteSubmissionId) !== "" ||
    Boolean(capture.uploadStatus)
  );
}

export function isDirectUploadWorkflow(): boolean {
  return safeString(state.activeCaptureSubmission?.id) !== "" || state.captures.some(isDirectUploadCapture);
}

export function hasSessionStoredCaptures(): boolean {
  return state.captures.some((capture) => capture && !isDirectUploadCapture(capture));
}

/** Whether the examination must wait for a photo. The main process can go on with a slow upload. */
export function hasDirectUploadInFlight(): boolean {
  return (
    state.captureInFlight ||
    state.captures.some(({ uploadStatus, isUploadSlow }) => uploadStatus === "uploading" && !isUploadSlow)
  );
}

/** The photos for a submission that are not stored yet, as far as the page knows. */
export function unsavedDirectUploadCaptures(): PageCapture[] {
  return state.captures.filter(
    (capture) =>
      isDirectUploadCapture(capture) &&
      capture.uploadStatus !== "uploaded" &&
      safeString(capture.remoteImageId) === "",
  );
}

export function newCapillaroscopyCameraWorkflow(localRuntimeEnabled: boolean) {
  return localRuntimeEnabled ? "direct-storage" : "session-folder";
}

let lastSentCloseState = "";

/** Reports unsaved photos to the main process, which asks for confirmation before the window closes. */
export function syncTemporaryCaptureCloseState() {
  const direct = isDirectUploadWorkflow();
  const closeState: TemporaryCaptureCloseState = {
    unsavedCount: direct ? unsavedDirectUploadCaptures().length : 0,
    operationInFlight: direct && hasDirectUploadInFlight(),
  };
  const text = JSON.stringify(closeState);
  if (text === lastSentCloseState) return;
  lastSentCloseState = text;
  OrbelleDesktopAPI.setTemporaryCaptureCloseState(closeState).catch(() => {
    // Resend on the next render, unless a newer state was sent meanwhile.
    if (lastSentCloseState === text) lastSentCloseState = "";
  });
}

export function isRetryableUploadError(error: unknown): boolean {
  return (error as { retryable?: unknown } | null)?.retryable === true;
}

export function reportRendererError(report: ClientErrorReport) {
  OrbelleDesktopAPI.captureClientError(report).catch(() => undefined);
}

export function currentDateTag(): string {
  const now = new Date();
  const two = (value: number) => String(value).padStart(2, "0");
  return `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}`;
}

/** Whether the target is a field that consumes key presses. */
export function isTextEntryTarget(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    (/^(?:input|textarea|select)$/i.test(target.tagName) || target.isContentEditable)
  );
}

export const isInside = (target: EventTarget | null, selector: string) =>
  target instanceof Element && target.closest(selector) !== null;

const CONTROL = "button, select, input, textarea, summary, label, a[href], [role='button'], [tabindex]";

/** Whether Space would activate the target or one of its ancestors. */
export const isInsideControl = (target: EventTarget | null) => isInside(target, CONTROL);

export function hasBlockingDialogOpen(): boolean {
  return document.querySelector("dialog[open]") !== null;
}

export function safeString(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

/** Formats with one decimal, omitting ".0". */
export function shortNumber(value: number): string {
  return value.toFixed(1).replace(/\.0$/, "");
}

export function sleep(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
