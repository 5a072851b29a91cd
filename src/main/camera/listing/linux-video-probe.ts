/*
 * Inspects the Linux video device nodes by opening and closing each one, and turns the findings
 * into one sentence for the user. A folder that cannot be listed, a node that cannot be opened or
 * a mode that cannot be read becomes part of the result instead of an exception. The camera
 * listing passes the probe result to the hint function together with the messages of the devices
 * it skipped.
 */
import { closeSync, openSync, readdirSync, statSync } from "node:fs";
import type { LinuxVideoProbe } from "../../../shared/contract/camera.ts";

/** The message prefix for a device that was skipped because its modes could not be read. */
export const FORMAT_PROBE_FAILED = "Could not read the camera formats";

/**
 * `errorCode` is empty exactly when `ok` is true.
 */
interface OpenResult {
  ok: boolean;
  errorCode: string;
  errorMessage: string;
}

function canOpenDevice(path: string, mode: "r" | "r+"): OpenResult {
  let descriptor: number;
  try {
    descriptor = openSync(path, mode);
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    // "UNKNOWN" keeps a failure without a system code distinct from success.
    return { ok: false, errorCode: code || "UNKNOWN", errorMessage: message };
  }
  try {
    closeSync(descriptor);
  } catch {
    // Only the result of opening the device matters.
  }
  return { ok: true, errorCode: "", errorMessage: "" };
}

/** Checks whether the Linux video devices exist and can be opened, to explain an empty camera list. */
export function probeLinuxVideoDevices(
  platform: string = process.platform,
  folder = "/dev",
): LinuxVideoProbe | null {
  // Null means that the probe does not apply, unlike a result with no devices.
  if (platform !== "linux") return null;
  const probe: LinuxVideoProbe = { devices: [], permissionDeniedPaths: [], busyPaths: [], listError: "" };
  let entries: string[];
  try {
    entries = readdirSync(folder);
  } catch (error) {
    return { ...probe, listError: (error as Error).message };
  }

  // Compares by number, so video10 follows video2; as text it would come before it.
  const number = (entry: string) => Number(entry.slice("video".length));
  // The pattern allows nothing but digits after "video", so the number is never NaN.
  const nodes = entries.filter((entry) => /^video\d+$/i.test(entry)).sort((a, b) => number(a) - number(b));
  for (const node of nodes) {
    const path = `${folder}/${node}`;
    const read = canOpenDevice(path, "r");
    // "r+" asks for read and write access without creating or truncating anything. The denied and
    // busy lists depend on this result alone, so a node that is merely readable counts as denied.
    const readWrite = canOpenDevice(path, "r+");
    if (["EACCES", "EPERM"].includes(readWrite.errorCode)) probe.permissionDeniedPaths.push(path);
    if (readWrite.errorCode === "EBUSY") probe.busyPaths.push(path);
    probe.devices.push({
      path,
      mode: permissionBits(path),
      canRead: read.ok,
      canReadWrite: readWrite.ok,
      readErrorCode: read.errorCode,
      readWriteErrorCode: readWrite.errorCode,
    });
  }
  return probe;
}

function permissionBits(path: string): string {
  try {
    // The mask removes the file type bits: 0o20660 becomes "660". Padding keeps leading zeros, so
    // 0o44 becomes "044".
    return (statSync(path).mode & 0o777).toString(8).padStart(3, "0");
  } catch {
    return "";
  }
}

/** The sentence that explains an empty camera list on Linux, or "" when nothing explains it. */
export function emptyCameraListHint(probe: LinuxVideoProbe, skippedMessages: readonly string[]): string {
  // The first cause that applies wins. With one denied and one busy device, only the denied one is
  // mentioned.
  if (probe.permissionDeniedPaths.length > 0) {
    return `No cameras available because V4L2 read/write access is denied for: ${probe.permissionDeniedPaths.join(", ")}. Add your user to the 'video' group or update udev ACLs, then re-login.`;
  }
  if (probe.busyPaths.length > 0) {
    return `No cameras available because these V4L2 devices are busy: ${probe.busyPaths.join(", ")}. Close other camera apps using them.`;
  }
  const formatErrors = skippedMessages.filter((message) => message.startsWith(FORMAT_PROBE_FAILED)).length;
  if (formatErrors > 0) {
    return `The native camera backend found V4L2 devices but failed reading camera formats on this host (${formatErrors} format probe ${formatErrors === 1 ? "error" : "errors"}). This is a backend/device compatibility issue, not UI code.`;
  }
  // Must precede the check for no devices, because a folder that could not be listed also leaves
  // that list empty.
  if (probe.listError) return `Could not inspect /dev/video* devices: ${probe.listError}`;
  return probe.devices.length === 0 ? "No /dev/video* devices detected on Linux." : "";
}
