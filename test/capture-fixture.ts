// A camera service on a simulated microscope, with folders of its own and a user whose answers are written down.
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openCaptureLayer } from "@quillon/framekit";
import type { MessageBox, ShellWindow } from "@vistrel/shell";
import { CameraService, type CameraServiceOptions } from "../src/main/camera-service.ts";
import { AppSettingsStore } from "../src/main/foundation/settings/app-settings.ts";
import type { EventChannel, Events } from "../src/shared/contract/channels.ts";

export interface CaptureFixture {
  service: CameraService;
  settings: AppSettingsStore;
  root: string;
  /** Every box that the user had to close. */
  boxes: MessageBox[];
  /** The next answer of the folder picker. */
  pick: { folder: string | null };
  payloads<Channel extends EventChannel>(channel: Channel): Events[Channel][];
  /** Opens the microscope and waits for its picture. */
  openCamera(): Promise<void>;
  close(): Promise<void>;
}

export function openCaptureFixture(mode = "640x480@30 YUY2", localMode = false): CaptureFixture {
  const root = mkdtempSync(join(tmpdir(), "capture-"));
  const folder = (name: string) => {
    mkdirSync(join(root, name));
    return join(root, name);
  };
  const addon = openCaptureLayer({
    simulation: JSON.stringify({ devices: [{ name: "Scope", modes: [mode] }] }),
  });
  const userData = folder("user-data");
  const settings = new AppSettingsStore("en-GB", userData);
  const boxes: MessageBox[] = [];
  const pick = { folder: null as string | null };
  const sent: [EventChannel, unknown][] = [];
  const service = new CameraService({
    app: {
      version: "1.2.3",
      installed: true,
      locale: "en-GB",
      folders: {
        documents: folder("documents"),
        temporary: folder("temporary"),
        resources: root,
        userData,
      },
      openPath: async () => {},
      dialogs: {
        message: async (box: MessageBox) => {
          boxes.push(box);
          return 0;
        },
        openFolder: async () => pick.folder,
      },
    } as unknown as CameraServiceOptions["app"],
    mainWindow: {
      closed: false,
      contents: { send: (channel: EventChannel, payload: unknown) => void sent.push([channel, payload]) },
    } as unknown as ShellWindow,
    nativeStack: { addon, diagnostics: { cameraBackend: "linux-v4l2", turboJpeg: { ok: false } } } as never,
    settingsStore: settings,
    localMode,
  });
  return {
    service,
    settings,
    root,
    boxes,
    pick,
    payloads: <Channel extends EventChannel>(channel: Channel) =>
      sent.filter(([name]) => name === channel).map(([, payload]) => payload as Events[Channel]),
    async openCamera() {
      await service.selectCamera();
      while (!service.core.firstFrame.firstPreviewFrameReceived)
        await new Promise((resolve) => setTimeout(resolve, 10));
    },
    async close() {
      await service.dispose();
      rmSync(root, { recursive: true });
    },
  };
}
