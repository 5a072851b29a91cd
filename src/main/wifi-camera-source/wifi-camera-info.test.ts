import type { WifiCamera } from "@quillon/framekit/wifi";
import { expect, test } from "vitest";
import { wifiCameraInfo } from "./wifi-camera-info.ts";

const HD = { width: 1280, height: 720, framesPerSecond: 30 };
const ADVERTISED = [HD, { width: 9000, height: 10 }, HD, { width: 640, height: 480 }];
const ALL = ["-1: 0x0@0", "0: 1280x720@30", "1: 640x480@0"];

test.each([
  ["dino_lite", "not read", "DINO_LITE", ALL],
  ["jieli_ctp", JSON.stringify([null, ...ADVERTISED]), "GENERIC", ALL],
  ["jieli_ctp", "{broken", "GENERIC", ["-1: 0x0@0"]],
  ["jieli_ctp", "{}", "GENERIC", ["-1: 0x0@0"]],
])("a %s camera with the attribute %s", (protocol, resolutions, type, formats) => {
  const info = wifiCameraInfo({
    protocol,
    identity: { model: "" },
    attributes: { resolutions },
    streamOptions: [{ resolutions: ADVERTISED }],
  } as unknown as WifiCamera);
  expect(info.type).toBe(type);
  expect(info.formats.map((f) => `${f.formatIndex}: ${f.width}x${f.height}@${f.frameRate}`)).toEqual(formats);
});
