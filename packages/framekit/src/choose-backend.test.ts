import { expect, onTestFinished, test, vi } from "vitest";
import type { Backend, CameraDevice } from "./backend.ts";
import { chooseBackend } from "./choose-backend.ts";

test("a simulated microscope is offered until a real one appears, and never replaces an unplugged one", async () => {
  vi.stubEnv("FRAMEKIT_SIMULATION", "");
  onTestFinished(() => void vi.unstubAllEnvs());
  const connected: CameraDevice[] = [];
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
