import type { CaptureMeasurement } from "./contract/index.ts";

/** Keeps the valid measurements of a list that came from the other process or from a file. */
export function normalizeMeasurements(value: unknown): CaptureMeasurement[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((entry) => {
    const { x1, y1, x2, y2, type } = Object(entry);
    const line = { x1: coordinate(x1), y1: coordinate(y1), x2: coordinate(x2), y2: coordinate(y2) };
    if (!Object.values(line).every(Number.isFinite)) return [];
    return [{ ...line, type: (typeof type === "string" && type.trim()) || null }];
  });
}

// An object or a missing member is not a coordinate, although Number() would convert some of them.
function coordinate(value: unknown): number {
  return value === undefined || (typeof value === "object" && value !== null) ? Number.NaN : Number(value);
}
