// What the main process and the DOCX renderer process agree on.

/** The library's entry module, relative to the renderer folder. */
export const RENDERER_MODULE = "dist/src/lib.js";

export type DocxRendererWorkerMessage =
  | { type: "ready"; port: number; serviceURI: string }
  | { type: "startup-error"; error: string }
  | { type: "shutdown" };
