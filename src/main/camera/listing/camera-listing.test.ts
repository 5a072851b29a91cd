import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { MICROSCOPE, Microscope, MODES, openCameraService } from "../../../../test/microscope.ts";
import { emptyCameraListHint, FORMAT_PROBE_FAILED, probeLinuxVideoDevices } from "./linux-video-probe.ts";

test("unsafe modes are dropped without renumbering; an unreadable device is skipped", async () => {
  const huge = { ...MODES.small, width: 10_000 };
  const microscope = new Microscope("linux-v4l2", [
    { ...MICROSCOPE, name: "USB Webcam" },
    { ...MICROSCOPE, name: "Broken" },
    { ...MICROSCOPE, name: "", formats: [MODES.small, huge, MODES.yuy2] },
  ]);
  const readId = microscope.cameraDeviceUniqueId;
  microscope.cameraDeviceUniqueId = (index) => {
    if (index === 1) throw new Error("no answer");
    return readId(index);
  };
  const { service } = openCameraService(microscope);
  const cameras = await service.listCameras();
  expect(cameras.map(({ name, key }) => [name, key])).toEqual([
    ["Camera 3", `${MICROSCOPE.id}::2`],
    ["USB Webcam", `${MICROSCOPE.id}::0`],
  ]);
  expect(cameras[0]!.formats.map(({ formatIndex }) => formatIndex)).toEqual([0, 2]);
  expect(cameras[0]!.preferredFormat).toMatchObject({ width: 1920, formatIndex: 2 });
  expect(service.diagnostics().cameraScan).toMatchObject({
    nativeDeviceCount: 3,
    usableCameraCount: 2,
    skippedDevices: [{ index: 1, message: "no answer" }],
    hint: "",
  });
});

test("a camera whose modes cannot be read counts as a format probe error", async () => {
  const microscope = new Microscope();
  microscope.cameraDeviceFormats = () => {
    throw new Error("EIO");
  };
  const { service } = openCameraService(microscope);
  await service.listCameras();
  const messages = service.diagnostics().cameraScan.skippedDevices.map(({ message }) => message);
  expect(emptyCameraListHint(NONE, messages)).toContain("(1 format probe error)");
});

test("a failed scan gives an empty list with the reason instead of an error", async () => {
  const microscope = new Microscope();
  microscope.cameraInitialize = () => -3;
  const { service } = openCameraService(microscope);
  expect(await service.listCameras()).toEqual([]);
  expect(service.diagnostics().cameraScan.hint).toBe("Camera backend initialization failed with code -3");
  await expect(service.selectCamera()).rejects.toThrow("No camera available");
});

test("a listing closes the open camera, and the newer of two listings wins", async () => {
  const microscope = new Microscope();
  const { service, statuses } = openCameraService(microscope);
  await service.selectCamera();
  const older = service.listCameras();
  const newer = service.listCameras();
  await expect(older).rejects.toThrow("Camera operation was superseded by a newer device action");
  expect(await newer).toHaveLength(1);
  expect(statuses()).toEqual(["connecting 1", "stopped 1"]);
});

test("Linux video devices are probed in numeric order", () => {
  const folder = mkdtempSync(join(tmpdir(), "video-devices-"));
  try {
    for (const name of ["video10", "video2", "video", "myvideo1"]) writeFileSync(join(folder, name), "");
    chmodSync(join(folder, "video2"), 0o660);
    const probe = probeLinuxVideoDevices("linux", folder)!;
    expect(probe.devices.map(({ path, canReadWrite }) => [path, canReadWrite])).toEqual([
      [join(folder, "video2"), true],
      [join(folder, "video10"), true],
    ]);
    expect(probe.devices[0]!.mode).toBe("660");
  } finally {
    rmSync(folder, { recursive: true });
  }
  const missing = probeLinuxVideoDevices("linux", folder)!;
  expect(emptyCameraListHint(missing, [])).toMatch(/^Could not inspect \/dev\/video\* devices: ENOENT/);
  expect(probeLinuxVideoDevices("win32")).toBeNull();
});

const NONE = { devices: [], permissionDeniedPaths: [], busyPaths: [], listError: "" };
test.each([
  [
    { ...NONE, permissionDeniedPaths: ["/dev/video0"], busyPaths: ["/dev/video1"] },
    [],
    "is denied for: /dev/video0. Add",
  ],
  [{ ...NONE, busyPaths: ["/dev/video0", "/dev/video1"] }, [], "are busy: /dev/video0, /dev/video1. Close"],
  [NONE, [FORMAT_PROBE_FAILED, FORMAT_PROBE_FAILED, "other"], "(2 format probe errors)"],
  [NONE, ["other"], "No /dev/video* devices detected on Linux."],
])("an empty list has a hint: %j", (probe, messages, hint) => {
  expect(emptyCameraListHint(probe, messages)).toContain(hint);
});
