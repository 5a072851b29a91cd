// Reads the claims of a JWT without verifying its signature; that is the server's job.
import type { AuthUser } from "../../../shared/contract/index.ts";
import { isRecord, safeString } from "../../foundation/utils.ts";

function decodeJwtPayload(token: string): Record<string, unknown> | null {
  const [, payload = ""] = token.trim().split(".");
  try {
    const claims: unknown = JSON.parse(Buffer.from(payload, "base64url").toString());
    return isRecord(claims) ? claims : null;
  } catch {
    return null;
  }
}

export function decodeJwtExpirationMs(token: string): number | null {
  const seconds = Number(decodeJwtPayload(token)?.exp);
  return Number.isFinite(seconds) && seconds > 0 ? Math.trunc(seconds * 1000) : null;
}

/** A token without a readable expiry never expires here; the server ends it with a 401. */
export function isTokenExpired(token: string): boolean {
  const expiresAtMs = decodeJwtExpirationMs(token);
  return expiresAtMs !== null && Date.now() >= expiresAtMs;
}

export function userFromClaims(token: string): Required<AuthUser> {
  const claims = decodeJwtPayload(token);
  const email = safeString(claims?.email);
  return {
    email,
    name: safeString(claims?.name) || email,
    sub: safeString(claims?.sub),
    avatarURL: safeString(claims?.picture),
  };
}
