import { sharedState } from "./state.ts";

/** The services behind the channels; a request can come before boot has made them or after they were released. */
export function requireServices() {
  const {
    cameraService: camera,
    settingsStore: settings,
    cloudService: cloud,
    proxyService: proxy,
    appConfig: config,
  } = sharedState;
  if (!camera || !settings || !cloud || !proxy || !config) {
    throw new Error("App services are not initialized");
  }
  return { camera, settings, cloud, proxy, config };
}
