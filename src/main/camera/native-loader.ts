import type { CaptureLayer } from "@quillon/framekit";
import type { NativeStackDiagnostics } from "../../shared/contract/camera.ts";

export interface NativeStack {
  addon: CaptureLayer;
  /** Where libraries were looked for, in this order. */
  nativeDirs: string[];
  diagnostics: NativeStackDiagnostics;
}
