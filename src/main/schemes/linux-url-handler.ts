import { execFile } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, join, resolve } from "node:path";

export const DEVELOPMENT_DESKTOP_FILE_NAME = "io.orbelle.vistrel.development.desktop";
export const PACKAGED_DESKTOP_FILE_NAME = "io.orbelle.vistrel.protocol-handler.desktop";
const COMMAND_TIMEOUT_MS = 5000;

interface CommandResult {
  status: number | null;
  stdout: string;
  stderr: string;
  error?: Error | undefined;
}

interface LinuxProtocolClientOptions {
  scheme: string;
  executablePath: string;
  /** Each one a path. */
  arguments?: string[];
  applicationName: string;
  desktopFileName: string;
  /** Used in place of the user's data folder. */
  dataHome?: string;
  runCommand?: (command: string, args: string[]) => CommandResult | Promise<CommandResult>;
}

interface LinuxProtocolRegistration {
  registered: boolean;
  desktopFilePath: string;
  defaultHandler?: string;
  error?: string;
}

function defaultRunCommand(command: string, args: string[]): Promise<CommandResult> {
  return new Promise((resolve) => {
    execFile(command, args, { timeout: COMMAND_TIMEOUT_MS, windowsHide: true }, (error, stdout, stderr) => {
      // A number is the exit status; anything else is a spawn failure or a timeout.
      const status = error ? error.code : 0;
      if (typeof status === "number") resolve({ status, stdout, stderr });
      else resolve({ status: null, stdout, stderr, error: error ?? undefined });
    });
  });
}

function commandFailure(command: string, result: CommandResult): string {
  if (result.error) return `${command} failed: ${result.error.message}`;
  const output = result.stderr.trim();
  return `${command} exited with status ${result.status}${output ? `: ${output}` : ""}`;
}

/** A NUL or a line break would end the line early and start another key of the entry. */
const breaksLine = (text: string) => /[\0\r\n]/.test(text);

function escapeDesktopEntryValue(value: string): string {
  if (breaksLine(value)) throw new Error("Desktop entry values cannot contain line breaks");
  return value.replaceAll("\\", "\\\\");
}

function escapeDesktopExecArgument(value: string): string {
  if (breaksLine(value)) throw new Error("Desktop entry arguments cannot contain line breaks");
  const argument = value.replaceAll("%", "%%");
  // On a desktop without a launcher of its own, such as LXDE or i3, xdg-open takes quotes for a part of the path.
  if (!/[\s"'\\<>~|&;$*?#()`]/.test(argument)) return argument;
  return `"${argument.replace(/[\\`"$]/g, "\\$&")}"`;
}

export function buildLinuxProtocolDesktopEntry(
  options: Pick<LinuxProtocolClientOptions, "scheme" | "executablePath" | "arguments" | "applicationName">,
): string {
  const scheme = options.scheme.trim().toLowerCase();
  if (!/^[a-z][a-z0-9+.-]*$/.test(scheme)) throw new Error("Invalid URL scheme");
  const name = escapeDesktopEntryValue(options.applicationName.trim()) || "Vistrel (Development)";
  const command = [options.executablePath, ...(options.arguments ?? [])].map((path) =>
    escapeDesktopExecArgument(resolve(path)),
  );
  return [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    "Comment=Vistrel URL handler",
    `Exec=${[...command, "%u"].join(" ")}`,
    "Terminal=false",
    "NoDisplay=true",
    "Categories=Utility;",
    `MimeType=x-scheme-handler/${scheme};`,
    "",
  ].join("\n");
}

function resolveDataHome(dataHome: string | undefined): string {
  const folder = (dataHome || process.env.XDG_DATA_HOME || "").trim();
  return isAbsolute(folder) ? folder : join(homedir(), ".local", "share");
}

/** Makes the program the desktop's handler of its URL scheme. Returns failures instead of throwing. */
export async function registerLinuxProtocolClient(
  options: LinuxProtocolClientOptions,
): Promise<LinuxProtocolRegistration> {
  const runCommand = options.runCommand ?? defaultRunCommand;
  const fileName = options.desktopFileName.trim();
  if (!/^[A-Za-z0-9._-]+\.desktop$/.test(fileName)) {
    return { registered: false, desktopFilePath: "", error: "Invalid desktop file name" };
  }
  const folder = join(resolveDataHome(options.dataHome), "applications");
  const desktopFilePath = join(folder, fileName);
  const mimeType = `x-scheme-handler/${options.scheme.trim().toLowerCase()}`;

  const xdgMime = async (...args: string[]) => {
    const result = await runCommand("xdg-mime", args);
    if (result.error || result.status !== 0) throw new Error(commandFailure("xdg-mime", result));
    return result.stdout.trim();
  };

  try {
    const entry = buildLinuxProtocolDesktopEntry(options);
    await mkdir(folder, { recursive: true, mode: 0o755 });
    const existing = await readFile(desktopFilePath, "utf8").catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return null;
      throw error;
    });
    if (existing !== entry) {
      await writeFile(desktopFilePath, entry, { mode: 0o644 });
      // The outcome does not matter: the association can be set on desktops without this tool.
      await runCommand("update-desktop-database", [folder]);
    }
    await xdgMime("default", fileName, mimeType);
    // xdg-mime reports success even when another entry keeps the association.
    const defaultHandler = await xdgMime("query", "default", mimeType);
    if (defaultHandler === fileName) return { registered: true, desktopFilePath, defaultHandler };
    const error = `xdg-mime selected ${defaultHandler || "no handler"}`;
    return { registered: false, desktopFilePath, defaultHandler, error };
  } catch (error) {
    return {
      registered: false,
      desktopFilePath,
      error: error instanceof Error ? error.message : String(error),
    };
  }
}
