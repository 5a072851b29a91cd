/*
 * Checks camera ordering, the hiding of the Desk View companion and the naming of known devices,
 * using literal names and ids without hardware. Sorting takes the platform as an argument, so the
 * Linux and Windows orders are both tested on any host.
 */
import { resolveKnownCameraDeviceName } from "@quillon/framekit";
import { expect, test } from "vitest";
import { shouldHideCameraFromApp } from "./camera-device-alias.ts";
import { sortCameras } from "./camera-ranking.ts";

/**
 * The default id contains "usb", so on Windows such a camera does not count as built in.
 */
const camera = (name: string, deviceId = "usb", source: "native" | "wifi" = "native") => ({
  source,
  name,
  deviceName: name,
  deviceId,
});

test("microscopes come first and webcams last", () => {
  const cameras = [
    camera("Integrated Webcam"),
    camera("usb camera"),
    camera("A camera"),
    camera("Mini Dino-Lite"),
    camera("Scope", "", "wifi"),
  ];
  const names = (platform: string) => sortCameras(cameras, platform).map(({ name }) => name);
  // The ranks are -10, 0, 10, 10 and 20, with the tie settled by name. The second camera also
  // contains the rejected hint "mini", but the known names are tested first.
  expect(names("linux")).toEqual(["Scope", "Mini Dino-Lite", "A camera", "usb camera", "Integrated Webcam"]);
  // The display path marks this camera as built in although it also contains "usb". Its rank on
  // Windows becomes 15, behind the 10 of "usb camera".
  cameras[2]!.deviceId = "\\\\?\\DISPLAY#usb";
  expect(names("win32")).toEqual(["Scope", "Mini Dino-Lite", "usb camera", "A camera", "Integrated Webcam"]);
});

// Either the device type or a localized name is enough to hide a device, but only on the
// AVFoundation backend, whose name may vary in case and spacing.
test.each([
  ["avfoundation", "AVCaptureDeviceTypeDeskViewCamera", "デスクビューカメラ", true],
  ["AVFoundation ", "", "Cámara de Vista Cenital del MacBook Air", true],
  ["avfoundation", "", "MacBook Air Desk View Camera", true],
  ["avfoundation", "AVCaptureDeviceTypeBuiltInWideAngleCamera", "Cámara del MacBook Air", false],
  ["directshow", "", "Desk View Camera", false],
])("on %s a device of type '%s' named '%s' is hidden: %s", (backend, type, name, hidden) => {
  expect(shouldHideCameraFromApp(backend, type, name)).toBe(hidden);
});

// The name alone can identify the model, even with a null id. The last rows are near misses: an
// extra digit, another number, and matching USB ids with an unrelated name.
test.each([
  ["usb#vid_0c45&pid_62c1#dm023", "Digital Microscope", "Toproview DM023"],
  ["0x123456780c4562c1", "Digital Microscope", "Toproview DM023"],
  ["/dev/video0", "WST DM023 : Digital Microscope", "Toproview DM023"],
  [null, "DM-023", "Toproview DM023"],
  ["/dev/video0", "Digital Microscope", "Digital Microscope"],
  ["/dev/video0", "WST DM0230", "WST DM0230"],
  ["/dev/video0", "DM024", "DM024"],
  ["usb#vid_0c45&pid_62c1", "Laptop Webcam", "Laptop Webcam"],
])("the device %s named '%s' is a '%s'", (deviceId, name, expected) => {
  expect(resolveKnownCameraDeviceName(deviceId, name)).toBe(expected);
});
