/*
 * Checks how the image controls report what a camera answers, and which requests they refuse. A
 * fake microscope offers three controls, of which one fails to give its range and another fails to
 * give its value.
 */
import { expect, test } from "vitest";
import { Microscope, openCameraService } from "../../../../test/microscope.ts";

const RANGE = { result: 0, min: 0, max: 100, step: 1, default: 50, caps: 3 };

test("every control is listed with the values that the camera reports", async () => {
  const microscope = Object.assign(new Microscope(), {
    VIDEOPROCAMP_BRIGHTNESS: 0,
    VIDEOPROCAMP_HUE: 2,
    VIDEOPROCAMP_GAIN: 9,
    // Property 2 refuses its range with -9, so the list shows it as unsupported and with zeros
    // throughout.
    cameraVideoProcAmpRange: (_device: number, property: number) =>
      property === 2 ? { ...RANGE, result: -9 } : RANGE,
    // Property 9 has a range but fails to read with -5. The list falls back on the range's
    // default, 50, with flags 1, whereas a single read reports "io-error".
    cameraVideoProcAmpGet: (_device: number, property: number) =>
      property === 9 ? { result: -5, value: 0, flags: 0 } : { result: 0, value: 70, flags: 2 },
  });
  const { service } = openCameraService(microscope);
  const { camera, sessionId } = await service.selectCamera();
  const range = { min: 0, max: 100, step: 1, default: 50, supported: true };
  const nothing = { min: 0, max: 0, step: 0, default: 0, value: 0, flags: 0, supported: false };
  expect(service.core.imageControls.listVideoProcAmp(camera.key, sessionId)).toEqual([
    { property: 0, name: "Brightness", ...range, value: 70, flags: 2 },
    { property: 2, name: "Hue", ...nothing },
    { property: 9, name: "Gain", ...range, value: 50, flags: 1 },
  ]);
  expect(service.core.imageControls.getVideoProcAmp(camera.key, sessionId, 9)).toEqual({
    ok: false,
    value: 0,
    flags: 0,
    error: "io-error",
  });
  expect(service.core.imageControls.setVideoProcAmp(camera.key, sessionId, 0, 10)).toEqual({
    ok: false,
    error: "unsupported",
  });

  // Listing closes the open camera, so the old key and session find none.
  await service.listCameras();
  expect(() => service.core.imageControls.listVideoProcAmp(camera.key, sessionId)).toThrow(
    "No active camera",
  );
  // A camera is open again, but under a newer session than the one remembered.
  await service.selectCamera();
  expect(() => service.core.imageControls.setVideoProcAmp(camera.key, sessionId, 0, 10, 2)).toThrow(
    "This camera operation is stale because the selected device changed",
  );
  service.stopCamera();
});
