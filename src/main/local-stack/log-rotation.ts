import { copyFileSync, existsSync, lstatSync, renameSync, truncateSync } from "node:fs";

export const MAX_LOG_BYTES = 10 * 1024 * 1024;
const MAX_LOG_COPIES = 3;

/**
 * Moves the content of an oversized log to "NAME.1", and older copies to "NAME.2" and "NAME.3". The log is
 * truncated rather than renamed, because PostgreSQL keeps its log open. Never fails.
 */
export function rotateLog(path: string): void {
  try {
    const stats = lstatSync(path);
    if (!stats.isFile() || stats.size <= MAX_LOG_BYTES) return;
    for (let copy = MAX_LOG_COPIES - 1; copy >= 1; copy--) {
      if (existsSync(`${path}.${copy}`)) renameSync(`${path}.${copy}`, `${path}.${copy + 1}`);
    }
    try {
      copyFileSync(path, `${path}.1`);
    } finally {
      truncateSync(path);
    }
  } catch {
    // A missing log or a full disk must not stop the service that writes the log.
  }
}
