// Both checks follow symbolic links, and are false for a path that cannot be inspected.
import { statSync } from "node:fs";

export const isFile = (path: string) => statsOf(path)?.isFile() ?? false;
export const isFolder = (path: string) => statsOf(path)?.isDirectory() ?? false;

function statsOf(path: string) {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}
