/*
 * Checks how starting a camera and binding its vendor controls overlap in time. The first test
 * holds the SDK's answer back and expects the video to run meanwhile; the second stops the camera
 * in the middle of binding. Fake timers let the tests decide how much time passes.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Microscope, openCameraService } from "../../../test/microscope.ts";
import { fakeVendorSdks } from "../../../test/vendor-sdks.ts";
import type { VendorBindingResult } from "../camera/collaborators.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const BOUND: VendorBindingResult = { ok: true, warning: null, warningKey: null };

test("a Dino-Lite streams, and its button is not polled, while its SDK is being bound", async () => {
  const id = "usb#vid_a168&pid_1001#1";
  const formats = [{ width: 640, height: 480, frameRate: 30, type: "YUY2" }];
  let finish!: (accepted: boolean) => void;
  const { calls } = fakeVendorSdks(id);
  // The promise stays open until the test calls `finish`, which keeps the binding pending for as
  // long as needed.
  calls.dinoLiteSelectDeviceAsync = () => new Promise((resolve) => (finish = resolve));
  const microscope = new Microscope("linux-v4l2", [{ id, name: "Dino-Lite", formats }]);
  const { service, statuses, payloads } = openCameraService(Object.assign(microscope, calls));
  const poll = vi.spyOn(service.vendor, "pollHardwareCapture");
  await service.listCameras();
  const selected = service.selectCamera();
  await vi.advanceTimersByTimeAsync(500);
  // The stream is ready although the SDK has not answered.
  expect(statuses()).toEqual(["connecting 1", "ready 1"]);
  expect(poll).not.toHaveBeenCalled();

  // A refused selection ends in a warning, not in a failed start, and polling begins once the
  // binding is over.
  finish(false);
  await selected;
  vi.advanceTimersByTime(8);
  expect(poll).toHaveBeenCalledTimes(1);
  expect(payloads("camera:status").at(-1)).toMatchObject({
    state: "warning",
    messageKey: "dinoWarningSelectionFailed",
    actionable: true,
  });
  service.stopCamera();
});

test.each([true, false])(
  "a stop while the controls are bound leaves no camera open (bound late: %s)",
  async (late) => {
    const microscope = new Microscope();
    const { service } = openCameraService(microscope);
    service.vendor.shouldBindAfterCameraStart = () => late;
    service.vendor.bindToSelectedCamera = async () => {
      // The stop comes from within the binding, so the start must notice on return that it was
      // overtaken, whichever side of the camera start the binding is on.
      service.stopCamera();
      return BOUND;
    };
    await expect(service.selectCamera()).rejects.toThrow(
      "Camera operation was superseded by a newer device action",
    );
    expect(microscope.running).toBeNull();
    expect(service.core.open.selectedCamera).toBeNull();
  },
);
