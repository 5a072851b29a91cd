export * from "./api.ts";
export { captureCandidatePlan } from "./candidate-plan.ts";
export {
  encodeJpegFromBgra,
  fulfillCaptureWorkerJpegEncode,
  type JpegEncodeRequest,
  type JpegEncodeResult,
} from "./jpeg/encode.ts";
export { imageCodec } from "./jpeg/image-codec.ts";
export { readJpegSize } from "./jpeg/segments.ts";
export { resolveKnownCameraDeviceName, usbIds } from "./known-cameras.ts";
export { openCaptureLayer } from "./layer.ts";
export { type RawPixelFormat, rawFrameToRgba } from "./pixels/raw-frame.ts";
export { mirrorRgba, swapRedBlueRgbaInPlace } from "./pixels/rgba.ts";
export type * from "./vendor-api.ts";
