// Preview diagnostics for the main process's log. After repeated render failures the main process also switches the
// camera to BGRA, which every machine can draw.
import type { CameraRendererDiagnostic, PreviewPixelFormat } from "../../shared/contract/index.ts";
import { state } from "../core/state.ts";

type Details = NonNullable<CameraRendererDiagnostic["details"]>;
type Severity = CameraRendererDiagnostic["severity"];

const RENDER_FAILURES_BEFORE_CAMERA_FALLBACK = 3;
const MAX_KEYS = 100;

let rendererDiagnosticSessionId = -1;
const rendererDiagnosticKeys = new Set<string>();
let consecutiveRenderFailures = 0;

export const errorText = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The transport that currently delivers the frames. */
export function previewModeLabel() {
  return state.previewPortHasFrames ? "ipc-port" : "ipc-event";
}

const currentRendererSessionId = () => Math.trunc(state.cameraSessionId) || 0;

/** Safe to call for every frame: each report is sent once per camera session. */
export function reportCameraRendererDiagnostic(
  severity: Severity,
  code: string,
  message: string,
  details: Details = {},
  requestBgraFallback = false,
) {
  const sessionId = currentRendererSessionId();
  const previewMode = previewModeLabel();
  if (sessionId !== rendererDiagnosticSessionId) {
    rendererDiagnosticSessionId = sessionId;
    rendererDiagnosticKeys.clear();
  }
  const { pixelFormat = "", backend = "" } = details;
  const key = `${sessionId}:${code}:${pixelFormat}:${backend}:${previewMode}:${Number(requestBgraFallback)}`;
  if (rendererDiagnosticKeys.has(key)) return;
  if (rendererDiagnosticKeys.size >= MAX_KEYS) rendererDiagnosticKeys.clear();
  rendererDiagnosticKeys.add(key);
  const cameraKey = state.selectedCameraKey ?? "";
  OrbelleDesktopAPI.reportCameraRendererDiagnostic({
    cameraKey,
    sessionId,
    severity,
    code,
    message,
    details,
    requestBgraFallback,
    previewMode,
  }).catch(() => undefined);
}

export function noteRenderFailure(
  code: string,
  message: string,
  pixelFormat: PreviewPixelFormat,
  details: Details = {},
) {
  consecutiveRenderFailures += 1;
  const persistent = consecutiveRenderFailures >= RENDER_FAILURES_BEFORE_CAMERA_FALLBACK;
  reportCameraRendererDiagnostic(
    persistent ? "error" : "warning",
    persistent ? `${code}-persistent` : code,
    message,
    { ...details, pixelFormat, consecutiveFailures: consecutiveRenderFailures },
    persistent,
  );
}

export function noteRenderSuccess(
  backend: "webgl2" | "webgl1" | "webgl-cpu" | "2d",
  pixelFormat: PreviewPixelFormat,
  direct: boolean,
) {
  consecutiveRenderFailures = 0;
  reportCameraRendererDiagnostic(
    "info",
    "preview-render-backend",
    `Camera preview is rendering through ${backend}`,
    { backend, pixelFormat, direct },
  );
}
