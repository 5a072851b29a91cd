// Finds and runs the PostgreSQL command-line tools.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { resolve } from "node:path";
import { text } from "node:stream/consumers";
import { WIN32_EXE_EXT } from "../../../shared/constants.ts";
import { isFile } from "../../foundation/file-type.ts";
import { shouldUseShellForCommand } from "../utils.ts";

export interface CommandResult {
  /** -1 when a signal ended the process. */
  code: number;
  stdout: string;
  stderr: string;
}

export interface CommandOptions {
  /** Added to the environment of this process. */
  env?: Record<string, string>;
  /** Written to standard input, where other users cannot read it, unlike the arguments. */
  input?: string;
  allowNonZeroExit?: boolean;
}

export async function runCommand(
  command: string,
  args: string[],
  cwd: string,
  options: CommandOptions = {},
): Promise<CommandResult> {
  const child = spawn(command, args, {
    cwd,
    env: { ...process.env, ...options.env },
    shell: shouldUseShellForCommand(command),
    windowsHide: true,
  });
  // A tool that exits without reading its input reports the reason through its exit code.
  child.stdin.on("error", () => {}).end(options.input);
  const [[exitCode], stdout, stderr] = await Promise.all([
    once(child, "close"),
    text(child.stdout),
    text(child.stderr),
  ]);
  const code: number = exitCode ?? -1;
  if (code !== 0 && !options.allowNonZeroExit) {
    const parts = [`Command failed (${code})`, command, args.join(" "), (stderr || stdout).trim()];
    throw new Error(parts.filter(Boolean).join(" | "));
  }
  return { code, stdout, stderr };
}

export function resolvePostgresBinary(binDir: string, tool: string): string {
  const names = process.platform === "win32" ? [tool + WIN32_EXE_EXT, tool] : [tool];
  const path = names.map((name) => resolve(binDir, name)).find(isFile);
  if (!path) throw new Error(`Could not find PostgreSQL binary '${tool}' in ${binDir}`);
  return path;
}

/** Up to PostgreSQL 9.6 a major version has two numbers. */
export function parsePostgresMajorVersion(versionText: string): string | undefined {
  const [, first, second] = /(\d+)(?:\.(\d+))?/.exec(versionText) ?? [];
  return first === "9" && second ? `9.${second}` : first;
}
