export * from "./api.ts";
export { type FrameDescription, FrameStore, type StoredFrame } from "./frames/frame-store.ts";
export { type FrameLayout, frameLayout } from "./frames/layout.ts";
export { resolveKnownCameraDeviceName } from "./known-cameras.ts";
export { openCaptureLayer } from "./layer.ts";
