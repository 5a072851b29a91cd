import { expect, test, vi } from "vitest";
import type { CameraApp, CameraHost } from "../../camera/camera-host.ts";
import { DinoDriverSetup } from "./dino-driver-setup.ts";
import type { DinoLiteSetupProblem } from "./dino-lite-setup-check.ts";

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
    const host = { app, mainWindow: { closed: false }, settingsStore: null } as CameraHost;
    const outcome = { needsDriverSetup: !componentFailed, dnxLoadFailed: componentFailed };
    const check = async () => {
      if (setup instanceof Error) throw setup;
      return setup as DinoLiteSetupProblem | null;
    };
    await new DinoDriverSetup(host, outcome, check).offerDinoDriverSetup(() => {});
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
