import { readFileSync } from "node:fs";

/** Undefined unless the file holds an object or a list. */
export function readJsonFile(path: string): object | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(path, "utf8"));
    return typeof value === "object" && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}
