/*
 * Turns whatever payload the page sends into a flat record with fixed fields, replacing missing
 * values with defaults and cutting the code, message and details to size.
 */
import type { CameraRendererDiagnostic } from "../../shared/contract/camera.ts";
import { isRecord, safeString } from "../foundation/utils.ts";

const MAX_DETAILS = 32;
const MAX_KEY_LENGTH = 80;
const MAX_CODE_LENGTH = 120;
const MAX_TEXT_LENGTH = 1000;

/** Validates and truncates a diagnostic from the page so that it can be logged. */
export function readRendererDiagnostic(payload: Partial<CameraRendererDiagnostic> | null | undefined) {
  const { severity } = payload ?? {};
  // A session id of "12.7" becomes 12, and one that is not a number becomes 0 because NaN is
  // falsy.
  return {
    cameraKey: safeString(payload?.cameraKey),
    sessionId: Math.trunc(Number(payload?.sessionId)) || 0,
    severity: severity === "error" || severity === "warning" ? severity : "info",
    code: (safeString(payload?.code) || "renderer-diagnostic").slice(0, MAX_CODE_LENGTH),
    message: (safeString(payload?.message) || "Camera renderer diagnostic").slice(0, MAX_TEXT_LENGTH),
    details: scalarDetails(payload?.details),
    requestBgraFallback: payload?.requestBgraFallback === true,
  } as const;
}

function scalarDetails(details: unknown): Record<string, unknown> {
  if (!isRecord(details)) return {};
  // The limit applies before the filter, so a scalar in 33rd place is lost even if earlier entries
  // are dropped.
  const scalars = Object.entries(details)
    .slice(0, MAX_DETAILS)
    .filter(([, value]) => value === null || ["string", "number", "boolean"].includes(typeof value))
    .map(([key, value]) => [
      key.slice(0, MAX_KEY_LENGTH),
      typeof value === "string" ? value.slice(0, MAX_TEXT_LENGTH) : value,
    ]);
  // Keys that become equal by truncation share one entry, which keeps the last value.
  return Object.fromEntries(scalars);
}
