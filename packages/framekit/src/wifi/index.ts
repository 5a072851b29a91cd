export { type AccessUnit, WifiH264AccessUnits } from "./access-units.ts";
export { WifiCameraSource } from "./camera-source.ts";
export { WifiDiscoveryMonitor } from "./discovery-monitor.ts";
export { WifiCaptureHealth, wifiCounterDelta, wifiFailureCategory } from "./health.ts";
export * from "./types.ts";
