import type { Shell, ShellOptions } from "./api.ts";
import { DesktopShell } from "./shell.ts";

export type * from "./api.ts";
export { MissingBrowserError } from "./errors.ts";

export function createShell(options: ShellOptions): Shell {
  return new DesktopShell(options);
}
