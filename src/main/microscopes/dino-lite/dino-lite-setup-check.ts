// Checks the Windows prerequisites of the Dino-Lite DNX component: .NET Framework 3.5 and DinoCapture.
import { execFile } from "node:child_process";
import { readdir } from "node:fs/promises";
import { win32 } from "node:path";
import { promisify } from "node:util";
import { describeError } from "../../foundation/app-logger.ts";
import { safeString } from "../../foundation/utils.ts";

const DOTNET35_REGISTRY_KEYS = [
  "HKLM\\SOFTWARE\\Microsoft\\NET Framework Setup\\NDP\\v3.5",
  "HKLM\\SOFTWARE\\WOW6432Node\\Microsoft\\NET Framework Setup\\NDP\\v3.5",
];
const UNINSTALL_REGISTRY_KEYS = [
  "HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
  "HKLM\\SOFTWARE\\WOW6432Node\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
  "HKCU\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
];
const DINO_CAPTURE_NAME_PATTERN = /dino[- ]?(?:capture|lite)/i;
const REGISTRY_TIMEOUT_MS = 5000;
/** The recursive listing of installed programs can exceed the default of 1 MB. */
const REGISTRY_OUTPUT_BYTES = 32 * 2 ** 20;

/** Null where a check could not decide; its error then says why. */
export interface DinoLiteSetupProblem {
  dotNet35Installed: boolean | null;
  dinoCaptureInstalled: boolean | null;
  dotNet35CheckError: string | null;
  dinoCaptureCheckError: string | null;
}

export interface DinoLiteSetupCheckOptions {
  platform?: string;
  systemRoot?: string;
  programFiles?: string;
  programFilesX86?: string;
  /** The output of `reg.exe query`, or null for a missing key. */
  queryRegistry?(key: string, recursive: boolean): Promise<string | null>;
  /** The names of the sub-folders, or null when the folder is unreadable. */
  readDirectory?(path: string): Promise<string[] | null>;
}

/** Null on systems other than Windows. */
export async function detectDinoLiteSetupProblem({
  platform = process.platform,
  systemRoot = process.env.SystemRoot || process.env.windir,
  programFiles = process.env.ProgramFiles,
  programFilesX86 = process.env["ProgramFiles(x86)"],
  queryRegistry = (key, recursive) =>
    runRegistryQuery(safeString(systemRoot) || "C:\\Windows", key, recursive),
  readDirectory = listSubfolders,
}: DinoLiteSetupCheckOptions = {}): Promise<DinoLiteSetupProblem | null> {
  if (platform !== "win32") return null;

  const hasDotNet = (key: string) => async () => {
    const flag = /^\s*Install\s+REG_DWORD\s+(0x[\da-f]+)/im.exec((await queryRegistry(key, false)) ?? "");
    return Number(flag?.[1]) === 1;
  };
  const hasUninstallEntry = (key: string) => async () => {
    const names = ((await queryRegistry(key, true)) ?? "").matchAll(/^\s*DisplayName\s+REG_SZ[ \t]+(.+)$/gim);
    return [...names].some(([, name]) => DINO_CAPTURE_NAME_PATTERN.test(name!));
  };
  const hasProgramFolder = (folder: string) => async () => {
    const names = await readDirectory(folder);
    if (!names) throw new Error("Program Files could not be inspected");
    return names.some((name) => DINO_CAPTURE_NAME_PATTERN.test(name));
  };
  const programFolders = [programFiles, programFilesX86].map(safeString).filter(Boolean);

  const [dotNet, dinoCapture] = await Promise.all([
    isInstalled(DOTNET35_REGISTRY_KEYS.map(hasDotNet)),
    isInstalled([...UNINSTALL_REGISTRY_KEYS.map(hasUninstallEntry), ...programFolders.map(hasProgramFolder)]),
  ]);
  return {
    dotNet35Installed: dotNet.installed,
    dinoCaptureInstalled: dinoCapture.installed,
    dotNet35CheckError: dotNet.error,
    dinoCaptureCheckError: dinoCapture.error,
  };
}

/** Runs the probes in order until one finds the software. A failed probe is no proof of absence. */
async function isInstalled(probes: (() => Promise<boolean>)[]) {
  let error: string | null = null;
  for (const probe of probes) {
    try {
      if (await probe()) return { installed: true, error: null };
    } catch (failure) {
      error ??= describeError(failure).message;
    }
  }
  return { installed: error === null ? false : null, error };
}

async function runRegistryQuery(systemRoot: string, key: string, recursive: boolean): Promise<string | null> {
  const tool = win32.join(systemRoot, "System32", "reg.exe");
  const options = { windowsHide: true, timeout: REGISTRY_TIMEOUT_MS, maxBuffer: REGISTRY_OUTPUT_BYTES };
  try {
    return (await promisify(execFile)(tool, ["query", key, ...(recursive ? ["/s"] : [])], options)).stdout;
  } catch (error) {
    if (/unable to find the specified registry key or value/i.test(describeError(error).message)) return null;
    throw error;
  }
}

async function listSubfolders(path: string): Promise<string[] | null> {
  try {
    const entries = await readdir(path, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return code === "ENOENT" || code === "ENOTDIR" ? [] : null;
  }
}
