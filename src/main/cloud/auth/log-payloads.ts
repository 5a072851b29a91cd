// The only forms in which tokens and e-mail addresses may appear in the log.
import type { AuthUser } from "../../../shared/contract/index.ts";
import { safeString } from "../../foundation/utils.ts";
import { decodeJwtExpirationMs } from "./jwt.ts";

export function tokenLogPayload(token: string) {
  const expiresAtMs = decodeJwtExpirationMs(token);
  return {
    tokenPresent: token !== "",
    tokenLength: token.length,
    expiresAt: (expiresAtMs && new Date(expiresAtMs).toJSON()) || "",
    expiresInSeconds: expiresAtMs && Math.round((expiresAtMs - Date.now()) / 1000),
  };
}

/** "eva.berg@clinic.example" becomes "ev***@clinic.example". */
export function describeEmail(value: unknown): string {
  const email = safeString(value);
  const at = email.indexOf("@");
  if (at > 0) return `${email.slice(0, Math.min(at, 2))}***${email.slice(at)}`;
  return email && `${email.slice(0, 2)}***`;
}

export function userLogPayload({ email, name, avatarURL }: AuthUser) {
  return { email: describeEmail(email), hasName: name !== "", hasAvatar: avatarURL !== "" };
}
