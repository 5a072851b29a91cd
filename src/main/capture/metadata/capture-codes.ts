import { FINGER_SECTORS, FINGER_TYPES } from "../../../shared/constants.ts";

export const normalizeFinger = (value: unknown) => knownCode(value, FINGER_TYPES);
export const normalizeSector = (value: unknown) => knownCode(value, FINGER_SECTORS);

function knownCode(value: unknown, known: readonly string[]): string {
  const code = typeof value === "string" ? value.trim().toUpperCase() : "";
  return known.includes(code) ? code : "NONE";
}
