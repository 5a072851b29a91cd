/*
 * Reduces a value of any type to a finger or sector code from the shared lists, or to NONE.
 */
import { FINGER_SECTORS, FINGER_TYPES } from "../../../shared/constants.ts";
import { safeString } from "../../foundation/utils.ts";

const KNOWN_FINGERS: readonly string[] = FINGER_TYPES;
const KNOWN_SECTORS: readonly string[] = FINGER_SECTORS;

export const normalizeFinger = (value: unknown) => knownCode(value, KNOWN_FINGERS);
export const normalizeSector = (value: unknown) => knownCode(value, KNOWN_SECTORS);

function knownCode(value: unknown, known: readonly string[]): string {
  // Trimming is left to safeString: " r3 " has to end as R3.
  const code = safeString(value).toUpperCase();
  return known.includes(code) ? code : "NONE";
}
