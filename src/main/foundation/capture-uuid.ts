import { randomUUID } from "node:crypto";
import type { CaptureRecord } from "../../shared/contract/index.ts";
import { safeString } from "./utils.ts";

export const createCaptureUuid = (): string => randomUUID();

/** The UUID in its stored form, or "" for anything else. */
export function normalizeCaptureUuid(value: unknown): string {
  const uuid = safeString(value).toLowerCase();
  return /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(uuid) ? uuid : "";
}

/** Assigns a UUID to a record that has none, so that every upload in this run uses the same one. */
export function ensureCaptureUuid(capture: CaptureRecord): CaptureRecord {
  const { metadata } = capture;
  metadata.captureUuid = normalizeCaptureUuid(metadata.captureUuid) || createCaptureUuid();
  return capture;
}

/** Lets the server recognise a repeated upload of the same capture. */
export function captureUploadIdempotencyHeaders(captureUuid: unknown): Record<string, string> {
  const uuid = normalizeCaptureUuid(captureUuid);
  if (!uuid) throw new Error("A valid capture UUID is required for image upload");
  return { "idempotency-key": `"${uuid}"` };
}
