import { sharedState } from "./state.ts";

/** Returns the services, or throws when a request arrives before boot or after shutdown. */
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
