import { isRecord } from "../foundation/utils.ts";

const REDACTED = "<redacted>";
const INVALID = "<invalid>";

const hide = (value: unknown) => (value ? REDACTED : "");

/** Keeps the shape of a value and hides every text in it: names, paths and notes can identify a patient. */
function maskTexts(value: unknown): unknown {
  if (typeof value === "string") return hide(value);
  if (Array.isArray(value)) return value.map(maskTexts);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, maskTexts(entry)]));
}

function withoutCredentials(address: unknown): string {
  if (!address) return "";
  try {
    const url = new URL(String(address));
    url.username = "";
    url.password = "";
    return url.href;
  } catch {
    return INVALID;
  }
}

function originAndPath(address: unknown): string {
  try {
    const url = new URL(String(address));
    return url.origin + url.pathname;
  } catch {
    return INVALID;
  }
}

/** Masks the payload of a failed request for a crash report. */
export function redactIpcPayload(channel: string, payload: unknown): unknown {
  if (channel === "proxy:save") {
    const request = isRecord(payload) ? payload : {};
    return {
      ...request,
      username: hide(request.username),
      password: hide(request.password),
      url: withoutCredentials(request.url),
    };
  }
  if (channel === "proxy:diagnostics")
    return { url: originAndPath(isRecord(payload) ? payload.url : undefined) };
  if (channel === "auth:login" || channel === "auth:create-first-local-user") {
    if (!isRecord(payload)) return maskTexts(payload);
    return { name: hide(payload.name), email: hide(payload.email), password: hide(payload.password) };
  }
  if (channel.startsWith("cloud:") || channel.includes("capillaroscopy")) return maskTexts(payload);
  return payload;
}
