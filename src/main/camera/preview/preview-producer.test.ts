/*
 * Checks how the producer turns a camera mode into start arguments, a frame interval and slot
 * sizes. Each test opens the service on a simulated microscope, selects its camera and inspects
 * the recorded starts or the producer's state.
 */
import { expect, test } from "vitest";
import { MICROSCOPE, Microscope, MODES, openCameraService } from "../../../../test/microscope.ts";

// The rate is rounded up and the interval down: 29.97 becomes 30, and 1000 / 30 becomes 33. A rate
// of 0 falls back to 30, and 240 is capped at 120.
test.each([
  [0, 30, 33],
  [0.5, 1, 1000],
  [29.97, 30, 33],
  [59.94, 60, 16],
  [240, 120, 8],
])(
  "a mode of %s fps gives a target rate of %s and an interval of %s ms",
  async (frameRate, fps, interval) => {
    const formats = [{ ...MODES.nv12, width: 3840, height: 2160, frameRate }];
    const microscope = new Microscope("directshow", [{ ...MICROSCOPE, formats }]);
    const { service } = openCameraService(microscope);
    await service.selectCamera();
    expect(microscope.previewStarts).toHaveLength(1);
    expect(microscope.previewStarts[0]).toEqual([
      0,
      3840,
      2160,
      fps,
      [expect.any(Uint8Array), expect.any(Uint8Array), expect.any(Uint8Array)],
    ]);
    expect(service.core.producer.previewEmitIntervalMs).toBe(interval);
    service.stopCamera();
  },
);

test("slots are sized for decoded frames of a JPEG camera, and for raw frames of any other", async () => {
  const slotSize = async (format: (typeof MODES)["mjpg" | "nv12"]) => {
    const microscope = new Microscope("directshow", [{ ...MICROSCOPE, formats: [format] }]);
    const { service } = openCameraService(microscope);
    await service.selectCamera();
    const sizes = service.core.producer.previewDirectViews.map(({ byteLength }) => byteLength);
    service.stopCamera();
    expect(service.core.producer.previewDirectViews).toEqual([]);
    return sizes;
  };
  // A decoded I420 picture takes 1920 × 1080 × 3 / 2 = 3,110,400 bytes; the raw size follows the
  // reported dataSize.
  expect(await slotSize(MODES.mjpg)).toEqual([3_110_400, 3_110_400, 3_110_400]);
  expect(await slotSize(MODES.nv12)).toEqual([4_147_200, 4_147_200, 4_147_200]);
});

test("a producer that ignores the direct slots is stopped and restarted in polling mode", async () => {
  const microscope = new Microscope("directshow", [{ ...MICROSCOPE, formats: [MODES.nv12] }]);
  microscope.cameraPreviewIsDirect = () => false;
  const { service } = openCameraService(microscope);
  await service.selectCamera();
  // The first start passes the slots as a fifth argument; the second omits them.
  expect(microscope.previewStarts.map((call) => call.length)).toEqual([5, 4]);
  expect(service.core.producer.previewDirectViews).toEqual([]);
  service.stopCamera();
});
