/*
 * Drives the camera service over the capture layer's own simulation, from selecting a camera
 * through streaming to its unplugging. The JSON text describes one device and its scripted events,
 * a fake port collects the posted frames, and script time is moved by hand.
 */
import { openCaptureLayer } from "@quillon/framekit";
import { expect, test } from "vitest";
import { FakePort, openCameraService } from "../../../test/microscope.ts";
import { controlScriptTime } from "../../../test/script-time.ts";

// Uses the real capture layer in real time, to check the behaviour that the other tests' fake microscope imitates.
test("a microscope with a single working output streams through it until it is unplugged", async () => {
  const jumpTo = controlScriptTime();
  const layer = openCaptureLayer({
    simulation: JSON.stringify({
      backend: "directshow",
      devices: [
        {
          name: "Nailfold Scope",
          modes: ["640x480@30 NV12", "640x480@30 YUY2", "640x480@30 MJPG", "640x480@30 RGB32"],
          starts: ["MJPG bgra"],
          events: [{ at: 600, do: "unplug" }],
        },
      ],
    }),
  });
  layer.cameraInitialize();
  const { service, statuses } = openCameraService(layer);
  const port = new FakePort();
  service.attachIpcPreviewPort(port);
  try {
    const { format, camera } = await service.selectCamera();
    expect(format.type).toBe("MJPG");
    expect(service.diagnostics().preview.activeNativeOutput).toBe(false);
    await expect.poll(() => port.posted.length).toBeGreaterThan(1);
    const [first, second] = port.posted;
    // A bgra pixel takes 4 bytes, so the length must be 640 * 480 * 4 = 1,228,800, with no row
    // padding.
    expect(first).toMatchObject({ width: 640, height: 480, pixelFormat: "bgra", dataLength: 640 * 480 * 4 });
    expect(second!.sequence).toBeGreaterThan(first!.sequence as number);

    // The unplug is scripted at 600, so the jump waits until the frames have been checked.
    await jumpTo(600);
    await expect.poll(() => statuses().at(-1)).toBe("stopped 1");
    // The full list must match, so a second connecting attempt after the unplug would fail here.
    expect(statuses()).toEqual(["connecting 1", "ready 1", "recovering 1", "fatal 1", "stopped 1"]);
    expect(await service.listCameras()).toEqual([]);
    await expect(service.selectCamera({ key: camera.key })).rejects.toThrow("no longer connected");
  } finally {
    await service.dispose();
  }
});
