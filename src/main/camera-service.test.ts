import type { DeviceFormat, FrameRead } from "@quillon/framekit";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FakePort, MICROSCOPE, Microscope, MODES, openCameraService } from "../../test/microscope.ts";

const ALL_MODES = [MODES.nv12, MODES.yuy2, MODES.mjpg, MODES.rgb32];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
});

/** A service whose microscope already streams to a port. */
async function streaming(microscope = new Microscope()) {
  const opened = openCameraService(microscope);
  const port = new FakePort();
  opened.service.attachIpcPreviewPort(port);
  const result = await opened.service.selectCamera();
  vi.advanceTimersByTime(50);
  return { ...opened, ...result, microscope, port };
}

test("a stop and a new selection each increment the session id, and the preview port survives both", async () => {
  const { service, statuses, port, microscope, sessionId, camera } = await streaming();
  service.stopCamera();
  expect(microscope.running).toBeNull();
  await service.selectCamera({ key: camera.key });
  vi.advanceTimersByTime(50);

  expect(sessionId).toBe(1);
  expect(statuses()).toEqual(["connecting 1", "ready 1", "stopped 1", "connecting 3", "ready 3"]);
  expect(port.posted.map((message) => message.sessionId)).toEqual([1, 3]);
  await service.dispose();
  expect(port.closed).toBe(true);
  expect(vi.getTimerCount()).toBe(0);
});

test("a new frame is read at once, without waiting for the timer", async () => {
  const microscope = new Microscope();
  let arrive = () => {};
  microscope.cameraPreviewNext = () =>
    new Promise((resolve) => {
      arrive = resolve;
    });
  await streaming(microscope);
  const read = vi.spyOn(microscope, "cameraPreviewGetLatest");
  arrive();
  await vi.advanceTimersByTimeAsync(0);
  expect(read).toHaveBeenCalledOnce();
});

test("a stop without a camera supersedes running operations and only hides the quality indicator", () => {
  const { service, sent } = openCameraService(new Microscope());
  service.stopCamera();
  expect(sent).toEqual([["camera:quality", null]]);
  expect(service.core.open.cameraSessionId).toBe(0);
});

test("the stop completes even if the device does not confirm its release", async () => {
  const { service, statuses, microscope } = await streaming();
  microscope.cameraStopCapture = () => {
    throw new Error("driver hangs");
  };
  service.stopCamera();
  expect(statuses().at(-1)).toBe("stopped 1");
  expect(service.core.open.selectedCamera).toBeNull();
});

test("identical selections are coalesced unless a stop came between them", async () => {
  const microscope = new Microscope();
  const { service, statuses } = openCameraService(microscope);
  const [first, second] = [service.selectCamera(), service.selectCamera()];
  expect(await first).toBe(await second);
  expect(statuses()).toEqual(["connecting 1"]);
  service.stopCamera();

  const overtaken = service.selectCamera();
  service.stopCamera();
  const renewed = service.selectCamera();
  await expect(overtaken).rejects.toMatchObject({ code: "CAMERA_OPERATION_SUPERSEDED" });
  expect(await renewed).toMatchObject({ startResult: 0 });
  expect(microscope.running).not.toBeNull();
});

test("selecting the streaming camera restarts nothing and reports ready", async () => {
  const { service, statuses, microscope, camera, format } = await streaming();
  const before = microscope.calls.length;
  const { width, height, formatIndex } = format;
  const again = await service.selectCamera({ key: camera.key, width, height, formatIndex });
  expect(again).toEqual({ camera, format, startResult: 0, sessionId: 1 });
  expect(statuses()).toEqual(["connecting 1", "ready 1", "ready 1"]);
  expect(microscope.calls).toHaveLength(before);

  service.pausePreview();
  expect((await service.selectCamera({ key: camera.key })).sessionId).toBe(3);
});

test("a size without a format index opens in the best mode of that size", async () => {
  const { service } = openCameraService(new Microscope());
  const [camera] = await service.listCameras();
  const { format } = await service.selectCamera({
    key: camera!.key,
    width: 640,
    height: 480,
    formatIndex: 99,
  });
  expect(format).toMatchObject({ width: 640, formatIndex: 1 });
  await expect(service.selectCamera({ key: "gone" })).rejects.toThrow(
    "The selected camera is no longer connected. Refresh the device list and select it again.",
  );
});

const starts = (...wanted: string[]) => {
  return ({ type }: DeviceFormat, native: boolean) =>
    wanted.includes(`${type} ${native ? "native" : "converted"}`) ? 0 : -5;
};

test.each([
  ["avfoundation", starts("RGB32 native"), "NV12 YUY2 MJPG RGB32", ""],
  ["directshow", starts("YUY2 native"), "NV12 YUY2", ""],
  ["directshow", starts("MJPG converted"), "NV12 YUY2 MJPG", "NV12 YUY2 MJPG"],
  ["linux-v4l2", starts("NV12 converted"), "", "NV12"],
])("on %s the camera's native format is tried first", async (backend, startResult, native, converted) => {
  const microscope = new Microscope(backend, [{ ...MICROSCOPE, formats: ALL_MODES }]);
  microscope.startResult = startResult;
  const { service } = openCameraService(microscope);
  const [camera] = await service.listCameras();
  const { format } = await service.selectCamera({ key: camera!.key, formatIndex: 0 });
  const tried = [
    ...native.split(" ").map((type) => `start 0 ${type} native`),
    ...converted.split(" ").map((type) => `start 0 ${type} converted`),
  ].filter((call) => !call.includes("  "));
  expect(microscope.calls).toEqual(tried);
  expect(`start 0 ${format.type}`).toBe(tried.at(-1)!.replace(/ \w+$/, ""));
  expect(service.diagnostics().preview.activeNativeOutput).toBe(converted === "" && format.type !== "RGB32");
});

test("a camera that fails every start attempt is released, with advice in the error", async () => {
  const microscope = new Microscope();
  microscope.startResult = () => -16;
  const { service, statuses } = openCameraService(microscope);
  await expect(service.selectCamera()).rejects.toThrow(
    "Could not start Optilia Digital at 1920x1080 (native code -16). Close other camera apps, reconnect the device, or try another resolution.",
  );
  expect(statuses()).toEqual(["connecting 1", "stopped 1"]);
});

test("a producer that throws fails only the start attempt", async () => {
  const microscope = new Microscope();
  microscope.cameraPreviewStart = () => {
    throw new Error("no memory");
  };
  const { service } = openCameraService(microscope);
  await expect(service.selectCamera()).rejects.toThrow("(native code -512)");
  expect(microscope.running).toBeNull();
});

test("thirty consecutive failures stop the camera; a valid frame resets the count and ends the warning", async () => {
  const { microscope, service, statuses, payloads } = await streaming();
  const broken = () => ({ result: -5 });
  const whole = microscope.read;
  microscope.read = broken;
  vi.advanceTimersByTime(29 * 8);
  microscope.read = whole;
  vi.advanceTimersByTime(8);
  expect(statuses()).toEqual(["connecting 1", "ready 1", "recovering 1", "ready 1"]);

  microscope.read = broken;
  vi.advanceTimersByTime(30 * 8);
  expect(statuses().slice(4)).toEqual(["recovering 1", "fatal 1", "stopped 1"]);
  expect(payloads("camera:error")).toEqual([
    expect.objectContaining({ messageKey: "cameraStatusDisconnected", actionable: true }),
  ]);
  expect(service.core.open.selectedCamera).toBeNull();
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ["one old failure that every read repeats", () => 7, "ready 1"],
  ["failures that go on", (read: number) => read, "stopped 1"],
  ["failures that nobody counts", () => undefined, "stopped 1"],
])("reads without a newer frame: %s", async (_name, droppedFrames, last) => {
  const { microscope, statuses } = await streaming();
  let reads = 0;
  microscope.read = ({ producedFrames }): FrameRead => {
    reads += 1;
    return { result: -256, lastResult: -5, producedFrames, droppedFrames: droppedFrames(reads) };
  };
  vi.advanceTimersByTime(40 * 8);
  const expected = last === "ready 1" ? "recovering 1" : last;
  expect(statuses().at(-1)).toBe(expected);
});

test("repeated exceptions are reported as a disconnect", async () => {
  const { microscope, statuses } = await streaming();
  microscope.read = () => {
    throw new Error("driver gone");
  };
  vi.advanceTimersByTime(30 * 8);
  expect(statuses().slice(2)).toEqual(["recovering 1", "fatal 1", "stopped 1"]);
});

test("a camera that stalls after its first frame is disconnected after three seconds", async () => {
  const { microscope, statuses } = await streaming();
  microscope.silentSince = performance.now();
  vi.advanceTimersByTime(2900);
  expect(statuses().at(-1)).toBe("ready 1");
  vi.advanceTimersByTime(200);
  expect(statuses().slice(2)).toEqual(["fatal 1", "stopped 1"]);
});

test("the first-frame timeout is 30 seconds and restarts when the window is restored", async () => {
  const microscope = new Microscope();
  microscope.silentSince = 0;
  const { service, statuses, payloads } = openCameraService(microscope);
  await service.selectCamera();
  vi.advanceTimersByTime(20_000);
  service.pausePreview();
  vi.advanceTimersByTime(60_000);
  service.resumePreview();
  vi.advanceTimersByTime(29_000);
  expect(statuses()).toEqual(["connecting 1"]);
  vi.advanceTimersByTime(1000);
  expect(statuses()).toEqual(["connecting 1", "fatal 1", "stopped 1"]);
  expect(payloads("camera:error")[0]?.messageKey).toBe("cameraStatusFirstFrameTimeout");
});

test("a native stream that fails is restarted once with converted output", async () => {
  const microscope = new Microscope("directshow", [{ ...MICROSCOPE, formats: ALL_MODES }]);
  const { service, statuses, camera } = await streaming(microscope);
  const report = { cameraKey: camera.key, code: "webgl", requestBgraFallback: true };
  expect(service.handleRendererDiagnostic({ ...report, sessionId: 0 }).accepted).toBe(false);
  expect(service.handleRendererDiagnostic({ ...report, sessionId: 1 })).toEqual({
    accepted: true,
    fallbackAttempted: true,
    fallbackSucceeded: true,
  });
  expect(microscope.calls.slice(-2)).toEqual(["stop 0", "start 0 NV12 converted"]);
  vi.advanceTimersByTime(50);
  expect(statuses()).toEqual(["connecting 1", "ready 1", "recovering 1", "ready 1"]);

  microscope.silentSince = performance.now();
  vi.advanceTimersByTime(3100);
  expect(statuses().slice(4)).toEqual(["fatal 1", "stopped 1"]);
});

test("a recording is finalized before its camera is released, whatever stops the camera", async () => {
  const microscope = new Microscope("directshow", [{ ...MICROSCOPE, formats: ALL_MODES }]);
  const { service, sessionId, camera } = await streaming(microscope);
  const outputs: (boolean | undefined)[] = [];
  service.capture.video.stopVideoRecordingForCameraShutdown = () => {
    outputs.push(microscope.running?.nativeOutput);
  };
  const report = { cameraKey: camera.key, sessionId, requestBgraFallback: true };
  service.handleRendererDiagnostic(report);
  service.stopCamera();
  expect(outputs).toEqual([true, false]);
});

test("the snapshot button triggers once per press", async () => {
  const microscope = new Microscope("directshow", [{ ...MICROSCOPE, formats: ALL_MODES }]);
  let pressedAt = 0;
  Object.assign(microscope, {
    cameraButtonPressed: () => (pressedAt ? 1 : 0),
    cameraButtonTimestamp: () => pressedAt,
  });
  const { payloads, camera } = await streaming(microscope);
  for (const press of [5, 5, 0, 6]) {
    pressedAt = press;
    vi.advanceTimersByTime(300);
  }
  const trigger = { cameraKey: camera.key, sessionId: 1 };
  expect(payloads("camera:hardware-trigger")).toEqual([trigger, trigger]);
});

test("shutdown runs every step and reports the first failure", async () => {
  const { service, port, microscope, payloads, contents } = await streaming();
  const { send } = contents;
  contents.send = (channel, payload) => {
    if (channel === "camera:status") throw new Error("page gone");
    send(channel, payload);
  };
  await expect(service.dispose()).rejects.toThrow("page gone");
  expect(microscope.running).toBeNull();
  expect(port.closed).toBe(true);
  expect(payloads("camera:status")).toHaveLength(2);
  await service.dispose();
});
