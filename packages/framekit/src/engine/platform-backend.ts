import type { Backend } from "../backend.ts";

export function platformBackend(): Backend {
  return { name: "linux-v4l2", path: "", authorized: true, decodesJpeg: true, scan: () => [] };
}
