/*
 * Chooses the camera backend by operating system; any system other than Windows and macOS gets the
 * V4L2 one, without a check.
 */
import type { Backend } from "../backend.ts";
import { avFoundationBackend } from "./avfoundation.ts";
import { directShowBackend } from "./directshow.ts";
import { v4l2Backend } from "./v4l2.ts";

export function platformBackend(): Backend {
  if (process.platform === "win32") return directShowBackend();
  if (process.platform === "darwin") return avFoundationBackend();
  return v4l2Backend();
}
