// The cnokhwa camera backend needs Media Foundation, which the N and KN editions of Windows lack.
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { win32 } from "node:path";
import { promisify } from "node:util";

/**
 * Each name is looked up in System32, and the ones not found are reported in this order.
 */
const REQUIRED_WINDOWS_MEDIA_LIBRARIES = ["mf.dll", "mfplat.dll", "mfreadwrite.dll"];
const WINDOWS_VERSION_REGISTRY_KEY = String.raw`HKLM\SOFTWARE\Microsoft\Windows NT\CurrentVersion`;
/**
 * Entries must be spelled as compactEdition leaves an id: lower case, without blanks, underscores
 * or hyphens. The ids are listed because a test for a final n would also hit "education", which is
 * no N edition. KN ids need no entry, as their ending is tested separately.
 */
const WINDOWS_N_EDITION_IDS = new Set([
  "businessn",
  "coren",
  "educationn",
  "educationprodn",
  "enterprisen",
  "enterpriseevaln",
  "enterprisesn",
  "enterprisesneval",
  "enterprisesubscriptionn",
  "enterprisesubscriptionevaln",
  "homebasicn",
  "homepremiumn",
  "professionaln",
  "professionaleducationn",
  "professionaleducationevaln",
  "professionalevaln",
  "professionalworkstationn",
  "professionalworkstationevaln",
  "startern",
  "ultimaten",
]);

/**
 * A value that was not found is an empty string, so an unreadable edition is three empty strings
 * and not null.
 */
interface WindowsEdition {
  editionId: string;
  compositionEditionId: string;
  productName: string;
}

interface WindowsMediaFeatureProblem {
  missingLibraries: string[];
  /**
   * False also when the edition could not be read, so it does not rule out an N edition.
   */
  likelyWindowsN: boolean;
  edition: WindowsEdition;
  systemDirectory: string;
}

/** Each member replaces a fact about the running system. */
export interface WindowsMediaFeatureProbeOptions {
  platform?: string;
  systemRoot?: string;
  fileExists?: (path: string) => boolean;
  readEdition?: () => Promise<WindowsEdition>;
}

/**
 * Blanks and case in the backend name do not count: " CNOKHWA " matches on win32.
 */
export function cameraBackendNeedsWindowsMediaFeatures(platform: string, cameraBackend: string): boolean {
  return platform === "win32" && cameraBackend.trim().toLowerCase() === "cnokhwa";
}

/** Null when nothing is missing. Never rejects. */
export async function detectWindowsMediaFeatureProblem(
  options: WindowsMediaFeatureProbeOptions = {},
): Promise<WindowsMediaFeatureProblem | null> {
  const { platform = process.platform, fileExists = existsSync } = options;
  if (platform !== "win32") return null;
  // With || an empty value falls through to the next source. A value of blanks is trimmed to
  // nothing here and then gives way to the fixed folder below.
  const systemRoot = (options.systemRoot || process.env.SystemRoot || process.env.windir)?.trim();
  const systemDirectory = win32.join(systemRoot || String.raw`C:\Windows`, "System32");
  const missingLibraries = REQUIRED_WINDOWS_MEDIA_LIBRARIES.filter(
    (name) => !fileExists(win32.join(systemDirectory, name)),
  );
  // Returning here spares a complete system the start of reg.exe.
  if (missingLibraries.length === 0) return null;
  // The edition only makes the log more specific.
  const edition = await (options.readEdition?.() ?? readWindowsEdition(systemDirectory)).catch(() =>
    parseWindowsEditionRegistry(""),
  );
  return { missingLibraries, likelyWindowsN: isWindowsNOrKnEdition(edition), edition, systemDirectory };
}

/**
 * Rejects when the tool cannot be started, fails or runs longer than three seconds; the caller
 * turns this into an empty edition.
 */
async function readWindowsEdition(systemDirectory: string): Promise<WindowsEdition> {
  const systemTool = win32.join(systemDirectory, "reg.exe");
  const { stdout } = await promisify(execFile)(
    existsSync(systemTool) ? systemTool : "reg.exe",
    ["query", WINDOWS_VERSION_REGISTRY_KEY],
    { timeout: 3000, windowsHide: true },
  );
  return parseWindowsEditionRegistry(stdout);
}

/**
 * The m flag ties ^ and $ to single lines, so EditionID cannot match inside CompositionEditionID.
 * A missing name gives an empty string.
 */
export function parseWindowsEditionRegistry(output: string): WindowsEdition {
  const value = (name: string) =>
    new RegExp(String.raw`^[ \t]*${name}[ \t]+REG_\w+[ \t]+(.*)$`, "im").exec(output)?.[1]?.trim() ?? "";
  return {
    editionId: value("EditionID"),
    compositionEditionId: value("CompositionEditionID"),
    productName: value("ProductName"),
  };
}

export function isWindowsNOrKnEdition({
  editionId,
  compositionEditionId,
  productName,
}: WindowsEdition): boolean {
  // "Enterprise-SN_Eval" becomes "enterprisesneval", which is in the set; "ProfessionalKN" becomes
  // "professionalkn" and is caught by its ending. In the product name, N or KN must stand as a
  // word of its own.
  const compactEdition = (id: string) => id.replace(/[\s_-]/g, "").toLowerCase();
  const ids = [editionId, compositionEditionId].map(compactEdition);
  return (
    ids.some((id) => WINDOWS_N_EDITION_IDS.has(id) || id.endsWith("kn")) ||
    /(^|\s)K?N(\s|$)/i.test(productName)
  );
}
