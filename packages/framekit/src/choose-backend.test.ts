/*
 * Checks the "auto" mode of `chooseBackend` with stub backends: simulated cameras fill in only
 * until a real one has been seen, by USB scan or Wi-Fi probe. That memory lives in the backend
 * object, so each test builds its own and the order of its calls matters.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Backend, CameraDevice } from "./backend.ts";
import { chooseBackend } from "./choose-backend.ts";
import { parseWifiDevice } from "./simulation/script.ts";
import { SimulatedWifiMicroscope } from "./simulation/wifi-microscope.ts";
import { WifiCameraSource } from "./wifi/camera-source.ts";

// A value inherited from the shell would take precedence over the "auto" passed below.
beforeEach(() => void vi.stubEnv("FRAMEKIT_SIMULATION", ""));
afterEach(() => void vi.unstubAllEnvs());

test("a simulated microscope is offered until a real one appears, and never replaces an unplugged one", async () => {
  const connected: CameraDevice[] = [];
  // Reads `connected` anew on each scan, so pushing and popping plug and unplug a camera.
  const real = { name: "linux-v4l2", scan: () => [...connected] } as unknown as Backend;
  const backend = chooseBackend("auto", real);
  const names = () => backend.scan().map(({ name }) => name);
  expect(names()).toEqual(["Simulated Dino-Lite", "Simulated Smart G-Scope", "Simulated USB camera"]);
  connected.push({ name: "Dino-Lite" } as CameraDevice);
  expect(names()).toEqual(["Dino-Lite"]);
  // A simulated reading must never give a real picture its scale.
  expect(await backend.vendor!.dinoLiteDevicesAsync!()).toEqual([]);
  connected.pop();
  expect(names()).toEqual([]);
});

test("once a real Wi-Fi microscope was found, no simulated one is offered", async () => {
  const microscope = new SimulatedWifiMicroscope(parseWifiDevice({}));
  onTestFinished(() => microscope.stop());
  const networks = [
    { id: "wlan0", address: "127.0.0.1", gateway: "127.0.0.1", ports: await microscope.start() },
  ];
  const real = { name: "linux-v4l2", scan: () => [] } as unknown as Backend;
  const backend = chooseBackend("auto", real, async () => networks);
  const source = new WifiCameraSource(backend.wifiNetworks);
  const found = async () => (await source.probe()).cameras.map(({ simulated = false }) => simulated);
  // Must run before the first probe, while no real camera has been found.
  expect(backend.scan()).toHaveLength(3);
  // The networks are gathered before the microscope answers, so this probe still includes two
  // simulated cameras.
  expect(await found()).toEqual([false, true, true]);
  networks.pop();
  expect(await found()).toEqual([]);
  expect(backend.scan()).toEqual([]);
});
