/*
 * Decides from the platform and processor names whether quality assessment can run. It works by
 * exclusion: 32-bit Windows and Intel Macs are refused with a reason, and any other combination
 * counts as supported, even an unknown one.
 */
import { safeString } from "./utils.ts";

export interface QualitySupportStatus {
  supported: boolean;
  reason: string;
}

/** ONNX Runtime is not available for every platform. */
export function qualitySupportStatus(
  platform: unknown = process.platform,
  arch: unknown = process.arch,
): QualitySupportStatus {
  const system = safeString(platform).toLowerCase();
  const processor = safeString(arch).toLowerCase();
  if (system === "win32" && ["ia32", "x86"].includes(processor)) {
    return { supported: false, reason: "ONNX runtime is not supported on Windows x86 (ia32)" };
  }
  if (system === "darwin" && ["x64", "x86_64", "amd64"].includes(processor)) {
    return { supported: false, reason: "ONNX runtime is not supported on macOS x86_64" };
  }
  return { supported: true, reason: "" };
}

/**
 * An omitted argument stays undefined and so selects the running process's value.
 */
export function isQualityAssessmentSupportedPlatform(platform?: unknown, arch?: unknown): boolean {
  return qualitySupportStatus(platform, arch).supported;
}
