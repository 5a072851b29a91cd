import { expect, test } from "vitest";
import { normalizeDeviceId } from "./device-id.ts";

test.each([
  ["\\\\?\\usb#VID_1A2B&pid_3C4D&mi_00#7&1", "vid_1a2b&pid_3c4d"],
  ["vid_123&pid_3C4D", "vid_123&pid_3C4D"],
  ["0x1420000005ac8600", "0x1420000005ac8600"],
])("the settings key of device %s is %s", (deviceId, key) => {
  expect(normalizeDeviceId(deviceId)).toBe(key);
});
