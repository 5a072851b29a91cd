/**
 * Reduces a value of any type to a known finger or sector code, or to NONE.
 */
const KNOWN_FINGERS = ["L2", "L3", "L4", "L5", "R2", "R3", "R4", "R5"];
const KNOWN_SECTORS = ["NONE", "ABCD", "A", "B", "C", "D"];

export const normalizeFinger = (value: unknown) => knownCode(value, KNOWN_FINGERS);
export const normalizeSector = (value: unknown) => knownCode(value, KNOWN_SECTORS);

function knownCode(value: unknown, known: string[]): string {
  // Spaces and case do not matter: " r3 " becomes R3.
  const code = typeof value === "string" ? value.trim().toUpperCase() : "";
  return known.includes(code) ? code : "NONE";
}
