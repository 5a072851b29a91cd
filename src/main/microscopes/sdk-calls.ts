// A vendor SDK may throw or never return. Neither may stop the video, so every call goes through these guards.
import { createLogger, describeError } from "../foundation/app-logger.ts";

export const SDK_TIMEOUT_MS = 5000;

const log = createLogger("vendor-integrations");

/** Undefined when the getter throws. Not logged, because getters run in the frame loop. */
export function readSdk<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** Undefined when the call throws, rejects or times out. */
export async function callSdk<T>(
  description: string,
  call: () => Promise<T> | T,
  timeoutMs = SDK_TIMEOUT_MS,
): Promise<T | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`No response within ${timeoutMs} ms`)), timeoutMs);
  });
  try {
    return await Promise.race([call(), timeout]);
  } catch (error) {
    log.warn(`${description} failed`, describeError(error));
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}

export const isPositive = (value: unknown): value is number =>
  Number.isFinite(value) && (value as number) > 0;
