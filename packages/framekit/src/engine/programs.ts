import { spawnSync } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/** The full path of an executable, or "" if it is not installed. */
export function findProgram(name: string): string {
  const file = process.platform === "win32" ? `${name}.exe` : name;
  const runs = (path: string) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  };
  const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, file)).find(runs) ?? "";
}

/** Runs a command and returns its stdout, or its stderr if stdout is empty. */
export type Ask = (program: string, args: string[]) => string;

/** For short commands only: this blocks the main thread. */
export const ask: Ask = (program, args) => {
  const { stdout, stderr, error } = spawnSync(program, args, {
    encoding: "utf8",
    timeout: 3000,
    windowsHide: true,
  });
  if (error) throw new Error(`${program} could not be asked: ${error.message}`, { cause: error });
  return stdout || stderr;
};
