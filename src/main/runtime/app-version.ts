/*
 * Gives the shell's version, or "dev" when it is empty.
 */
import type { Shell } from "@vistrel/shell";

export function safeGetAppVersion(shell: Shell): string {
  return shell.version || "dev";
}
