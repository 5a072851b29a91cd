import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Microscope, openCameraService } from "../../../test/microscope.ts";
import type { CameraApp } from "../camera/camera-host.ts";
import type { VendorBindingResult } from "../camera/collaborators.ts";
import type { DinoLiteSetupProblem } from "./vendor-integrations.ts";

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

const GUIDE = "Open .NET Framework 3.5 Setup Guide";
const DOWNLOAD = "Open Dino-Lite Downloads";

test.each<[string, boolean, Partial<DinoLiteSetupProblem> | Error | null, string[], RegExp]>([
  ["no driver", false, null, [DOWNLOAD], /^Install Dino-Capture first/],
  ["no component, and the check fails", true, new Error("no registry"), [GUIDE], /requires/],
  [
    "no component, both missing",
    true,
    { dotNet35Installed: false, dinoCaptureInstalled: false },
    [DOWNLOAD, GUIDE],
    /^Install Dino-Capture so/,
  ],
  [
    "no component, all unknown",
    true,
    { dotNet35Installed: null, dinoCaptureInstalled: null },
    [GUIDE],
    /requires/,
  ],
  [
    "no component, only the driver missing",
    true,
    { dotNet35Installed: true, dinoCaptureInstalled: false },
    [DOWNLOAD],
    /^Install Dino-Capture first/,
  ],
])(
  "a Dino-Lite that cannot be read offers help: %s",
  async (_name, componentFailed, setup, links, detail) => {
    const message = vi.fn(async () => 0);
    const openExternal = vi.fn(async () => {});
    const app = { version: "1", locale: "en", dialogs: { message }, openExternal } as unknown as CameraApp;
    const { service } = openCameraService(new Microscope(), { app });
    const { vendor } = service;
    vendor.classifyCamera = () => "DINO_LITE";
    vendor.dinoNeedsDriverSetup = !componentFailed;
    vendor.dinoDnxLoadFailed = componentFailed;
    vendor.detectDinoLiteSetupProblem = async () => {
      if (setup instanceof Error) throw setup;
      return setup as DinoLiteSetupProblem | null;
    };
    await service.selectCamera();
    service.stopCamera();
    expect(message).toHaveBeenCalledWith(
      expect.objectContaining({
        buttons: [...links, "OK"],
        cancelButton: links.length,
        detail: expect.stringMatching(detail),
      }),
    );
    expect(openExternal).toHaveBeenCalledTimes(1);
  },
);
