import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { setTimeout } from "node:timers/promises";
import { LOCAL_HOST } from "../../shared/constants.ts";

const MAX_OUTPUT_TAIL_LENGTH = 24_000;
const MASK = "********";

export const errorCode = (error: unknown) => (error as NodeJS.ErrnoException | undefined)?.code;

/** Recognises the errors of Node.js and the messages of the PostgreSQL tools. */
export function isDiskFullError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const pattern = /ENOSPC|EDQUOT|no space left on device|disk quota exceeded/i;
  return pattern.test(`${errorCode(error)} ${error.message}`) || isDiskFullError(error.cause);
}

export function isProcessRunning(pid: number): boolean {
  // Zero and negative numbers address process groups.
  if (!Number.isInteger(pid) || pid <= 0) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    // The process exists, but belongs to another user.
    return errorCode(error) === "EPERM";
  }
}

/** Resolves to whether the promise was fulfilled in time. */
export async function resolvesWithin(promise: Promise<unknown>, timeoutMs: number): Promise<boolean> {
  const timer = new AbortController();
  try {
    return await Promise.race([promise.then(() => true), setTimeout(timeoutMs, false, timer)]);
  } finally {
    timer.abort();
  }
}

/** Windows can run batch files only through its shell. */
export function shouldUseShellForCommand(command: string): boolean {
  return process.platform === "win32" && /\.(cmd|bat)$/i.test(command);
}

export function appendOutputTail(tail: string, chunk: string | Buffer): string {
  return (tail + chunk.toString()).slice(-MAX_OUTPUT_TAIL_LENGTH);
}

/** Masks the given password, password query parameters and password assignments. */
export function redactSensitiveText(text: string, credentials?: { password: string }): string {
  return (credentials?.password ? text.replaceAll(credentials.password, MASK) : text)
    .replace(/([?&]password=)[^&\s"']+/gi, `$1${MASK}`)
    .replace(/(password\w*\s*[=:]\s*)[^\s"']+/gi, `$1${MASK}`);
}

/** The port is free when it is returned, but not reserved. */
export async function chooseRandomTcpPort(): Promise<number> {
  const server = createServer().unref().listen(0, LOCAL_HOST);
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  await once(server.close(), "close");
  return port;
}

export const loopbackUrl = (port: number) => `http://${LOCAL_HOST}:${port}`;
