import type { Shell, ShellOptions } from "./api.ts";

export type * from "./api.ts";
export { MissingBrowserError } from "./errors.ts";

export function createShell(_options: ShellOptions): Shell {
  throw new Error("The desktop shell is not built yet");
}
