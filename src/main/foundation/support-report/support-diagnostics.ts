// The report that a user can send to the makers' support.
import { open, readdir, stat, statfs } from "node:fs/promises";
import { join } from "node:path";
import { HEADER_USER_AGENT } from "../../../shared/constants.ts";
import { describeError } from "../app-logger.ts";
import { networkFetch } from "../network.ts";
import type { GpuDiagnostics } from "./gpu-diagnostics.ts";
import { type RedactionPath, redactSupportText, sanitizeSupportValue } from "./support-redaction.ts";

export { type RedactionPath, redactSupportText, sanitizeSupportValue } from "./support-redaction.ts";

export interface SupportDiagnosticsInput {
  generatedAt: string;
  application: object;
  camera: unknown;
  session: unknown;
  settings: object;
  localRuntime: object | null;
  apiHealth: ApiHealthProbe;
  disk: { userData: DiskAvailability; session: DiskAvailability | { reason: string } };
  gpu?: GpuDiagnostics | { error: string } | null;
  logBackend: string;
  logDir: string;
  redactionPaths: readonly RedactionPath[];
}

export interface SupportDiagnostics
  extends Omit<SupportDiagnosticsInput, "logBackend" | "logDir" | "redactionPaths"> {
  logging: { backend: string; recent: LogTail[] };
}

export interface LogTail {
  file: string;
  modifiedAt: string;
  tail: string;
}

export interface ApiHealthProbe {
  reachable: boolean;
  status: number | null;
  elapsedMs: number;
  origin: string;
  error?: string;
}

export interface DiskAvailability {
  availableBytes: number | null;
  totalBytes: number | null;
  error?: string;
}

const LOG_FILES = 3;
const LOG_BYTES = 160 * 1024;

export async function buildSupportDiagnostics(input: SupportDiagnosticsInput): Promise<SupportDiagnostics> {
  const report: SupportDiagnostics = {
    generatedAt: input.generatedAt,
    application: input.application,
    camera: input.camera,
    session: input.session,
    settings: input.settings,
    localRuntime: input.localRuntime,
    apiHealth: input.apiHealth,
    disk: input.disk,
    gpu: input.gpu ?? null,
    logging: {
      backend: input.logBackend,
      recent: await recentSanitizedLogs(input.logDir, input.redactionPaths),
    },
  };
  return sanitizeSupportValue(report, input.redactionPaths) as SupportDiagnostics;
}

export async function probeApiHealth(
  apiAddress: string,
  userAgent?: string,
  timeoutMs = 5_000,
): Promise<ApiHealthProbe> {
  const start = performance.now();
  const elapsedMs = () => Math.round(performance.now() - start);
  let origin = "";
  try {
    const address = new URL(apiAddress);
    origin = address.origin;
    const { status } = await networkFetch(address, {
      method: "HEAD",
      headers: userAgent ? { [HEADER_USER_AGENT]: userAgent } : {},
      signal: AbortSignal.timeout(timeoutMs),
    });
    return { reachable: true, status, elapsedMs: elapsedMs(), origin };
  } catch (error) {
    const { message } = describeError(error);
    return { reachable: false, status: null, elapsedMs: elapsedMs(), origin, error: message };
  }
}

export async function diskAvailability(path: string): Promise<DiskAvailability> {
  try {
    const { bavail, blocks, bsize } = await statfs(path);
    return { availableBytes: bavail * bsize, totalBytes: blocks * bsize };
  } catch (error) {
    return { availableBytes: null, totalBytes: null, error: describeError(error).message };
  }
}

async function recentSanitizedLogs(folder: string, paths: readonly RedactionPath[]): Promise<LogTail[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    const logs = await Promise.all(
      entries
        .filter((entry) => entry.isFile() && /\.log$/i.test(entry.name))
        .map(async ({ name }) => ({ name, modified: (await stat(join(folder, name))).mtime })),
    );
    const newest = logs.sort((a, b) => b.modified.getTime() - a.modified.getTime()).slice(0, LOG_FILES);
    const budget = Math.floor(LOG_BYTES / newest.length);
    return await Promise.all(
      newest.map(async ({ name, modified }) => ({
        file: name,
        modifiedAt: modified.toISOString(),
        tail: redactSupportText(await readTail(join(folder, name), budget), paths),
      })),
    );
  } catch (error) {
    return [
      { file: "<unavailable>", modifiedAt: "", tail: redactSupportText(describeError(error).message, paths) },
    ];
  }
}

/** Returns complete lines only: redaction would not recognize a secret that was cut in two. */
async function readTail(path: string, budget: number): Promise<string> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const start = Math.max(0, size - budget);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start);
    const text = buffer.toString("utf8", 0, bytesRead);
    return start === 0 ? text : text.slice(text.indexOf("\n") + 1 || text.length);
  } finally {
    await file.close();
  }
}
