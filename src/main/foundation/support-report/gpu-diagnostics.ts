// GPU details for the support report. An old driver is the most likely cause of a stalling preview.
import type { GraphicsFacts } from "@vistrel/shell";
import { describeError } from "../app-logger.ts";

export interface GpuDiagnostics {
  devices: {
    active: boolean;
    name: string | null;
    vendorId: string | null;
    deviceId: string | null;
    driverVendor: string | null;
    driverVersion: string | null;
  }[];
  glRenderer: string | null;
  glVendor: string | null;
  glVersion: string | null;
  driverVendor: string | null;
  driverVersion: string | null;
  driverDate: string | null;
  driverAgeDays: number | null;
  driverUpdateSuggested: boolean;
  gpuProcessCrashCount: number | null;
  machineModelName: string | null;
  supportsWebGl: boolean | null;
}

const DAY_MS = 86_400_000;

export async function collectGpuDiagnostics(
  graphics: () => Promise<GraphicsFacts | null | undefined>,
): Promise<GpuDiagnostics | { error: string }> {
  try {
    const facts = await graphics();
    return facts ? describeGraphics(facts) : { error: "unavailable" };
  } catch (error) {
    return { error: describeError(error).message };
  }
}

function describeGraphics({ gpu, modelName }: GraphicsFacts): GpuDiagnostics {
  const attributes: Record<string, unknown> = gpu.auxAttributes ?? {};
  const webGl: unknown = gpu.featureStatus?.webgl;
  const driverDate = text(attributes.driverDate);
  const driverAgeDays = driverAge(driverDate);
  return {
    devices: gpu.devices.map((device) => ({
      // The browser reports the active device as its GL renderer.
      active: device.deviceString !== "" && device.deviceString === attributes.glRenderer,
      name: text(device.deviceString),
      vendorId: hexadecimal(device.vendorId),
      deviceId: hexadecimal(device.deviceId),
      driverVendor: text(device.driverVendor),
      driverVersion: text(device.driverVersion),
    })),
    glRenderer: text(attributes.glRenderer),
    glVendor: text(attributes.glVendor),
    glVersion: text(attributes.glVersion),
    driverVendor: text(gpu.devices[0]?.driverVendor),
    driverVersion: text(gpu.devices[0]?.driverVersion),
    driverDate,
    driverAgeDays,
    driverUpdateSuggested: driverAgeDays !== null && driverAgeDays > 730,
    gpuProcessCrashCount:
      typeof attributes.processCrashCount === "number" ? attributes.processCrashCount : null,
    machineModelName: text(modelName),
    // "unavailable_software" and the like still draw, only slowly.
    supportsWebGl: typeof webGl === "string" ? /^enabled|software/.test(webGl) : null,
  };
}

/** Whole days; drivers write their date as 2024-5-6, 05-06-2024, 2024/5/6 or 2024.5.6. */
export function driverAge(date: string | null, now = new Date()): number | null {
  const given = date?.trim() ?? "";
  const [, year, month, day] =
    /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(given) ?? /^(\d{4})[/.](\d{1,2})[/.](\d{1,2})$/.exec(given) ?? [];
  const [, usMonth, usDay, usYear] = /^(\d{1,2})-(\d{1,2})-(\d{4})$/.exec(given) ?? [];
  if (!year && !usYear) return null;
  const driverTime = new Date(Number(year ?? usYear), Number(month ?? usMonth) - 1, Number(day ?? usDay));
  return Math.max(0, Math.floor((now.getTime() - driverTime.getTime()) / DAY_MS));
}

function text(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

function hexadecimal(value: number): string | null {
  return Number.isFinite(value) && value !== 0 ? `0x${value.toString(16)}` : null;
}
