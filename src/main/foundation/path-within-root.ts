import { realpathSync } from "node:fs";
import { isAbsolute, relative, sep } from "node:path";

/** Compares real paths, so a symbolic link that leads out of the root is outside. False for a missing path. */
export function isPathWithinRoot(filePath: string, rootPath: string): boolean {
  try {
    const inner = relative(realpathSync(rootPath), realpathSync(filePath));
    return inner !== ".." && !inner.startsWith(`..${sep}`) && !isAbsolute(inner);
  } catch {
    return false;
  }
}
