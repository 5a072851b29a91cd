import { FINGER_SECTORS, FINGER_TYPES } from "../../../shared/constants.ts";
import { safeString } from "../../foundation/utils.ts";

export const normalizeFinger = (value: unknown) => knownCode(value, FINGER_TYPES);
export const normalizeSector = (value: unknown) => knownCode(value, FINGER_SECTORS);

function knownCode(value: unknown, known: readonly string[]): string {
  const code = safeString(value).toUpperCase();
  return known.includes(code) ? code : "NONE";
}
