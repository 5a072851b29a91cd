import { readFileSync } from "node:fs";
import { createLogger } from "./app-logger.ts";

const log = createLogger("files");

/**
 * Undefined unless the file holds an object or a list. Any other existing file causes a warning, without its content:
 * the parser's message would quote it, and it can hold a secret.
 */
export function readJsonFile(path: string, { warn = true } = {}): object | undefined {
  let code: string | undefined;
  try {
    const value: unknown = JSON.parse(readFileSync(path, "utf8"));
    if (typeof value === "object" && value !== null) return value;
  } catch (error) {
    code = (error as NodeJS.ErrnoException).code;
  }
  if (warn && code !== "ENOENT") log.warn("A file was ignored because it is not valid JSON", { path, code });
  return undefined;
}
