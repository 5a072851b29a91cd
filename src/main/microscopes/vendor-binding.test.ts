import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Microscope, openCameraService } from "../../../test/microscope.ts";
import type { VendorBindingResult } from "../camera/collaborators.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const BOUND: VendorBindingResult = { ok: true, warning: null, warningKey: null };

test("the picture already runs while a maker's library takes hold of the camera", async () => {
  const { service, statuses, payloads } = openCameraService(new Microscope());
  let finish!: (result: VendorBindingResult) => void;
  const { vendor } = service;
  vendor.shouldBindAfterCameraStart = () => true;
  vendor.bindToSelectedCamera = () => new Promise((resolve) => (finish = resolve));
  vendor.pollHardwareCapture = vi.fn(() => false);
  await service.listCameras();
  const selected = service.selectCamera();
  await vi.advanceTimersByTimeAsync(500);
  expect(statuses()).toEqual(["connecting 1", "ready 1"]);
  expect(vendor.pollHardwareCapture).not.toHaveBeenCalled();

  finish({ ok: false, warning: "Several devices match", warningKey: "dinoSeveral" });
  await selected;
  vi.advanceTimersByTime(8);
  expect(vendor.pollHardwareCapture).toHaveBeenCalledTimes(1);
  expect(payloads("camera:status").at(-1)).toMatchObject({
    state: "warning",
    messageKey: "dinoSeveral",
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
