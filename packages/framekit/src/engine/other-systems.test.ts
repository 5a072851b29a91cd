import { expect, test } from "vitest";
import { avFoundationBackend } from "./avfoundation.ts";
import { directShowBackend } from "./directshow.ts";
import { ask } from "./programs.ts";

const DSHOW_DEVICES = String.raw`[dshow @ 000001e5f7a1c340] "USB2.0 7" Camera" (video)
[dshow @ 000001e5f7a1c340]   Alternative name "@device_pnp_\\?\usb#vid_a168&pid_09a9&mi_00#7&1b3e#{65e8773d}\global"
[dshow @ 000001e5f7a1c340] "Microphone (USB2.0 Camera)" (audio)
[dshow @ 000001e5f7a1c340]   Alternative name "@device_cm_{33D9A762}\wave_{1F2E}"
[dshow @ 000001e5f7a1c340] "HDMI Capture" (audio, video)
[dshow @ 000001e5f7a1c340]   Alternative name "@device_pnp_\\?\usb#vid_1234&pid_5678#2&4c1d#{65e8773d}\global"
dummy: Immediate exit requested`;

const DSHOW_OPTIONS = `[dshow @ 0000023c] DirectShow video device options (from video devices)
[dshow @ 0000023c]  Pin "Capture" (alternative pin name "0")
[dshow @ 0000023c]   vcodec=mjpeg  min s=1920x1080 fps=5 max s=1920x1080 fps=30
[dshow @ 0000023c]   vcodec=mjpeg  min s=1920x1080 fps=5 max s=1920x1080 fps=30 (pc, bt470bg/bt709/unknown, center)
[dshow @ 0000023c]   pixel_format=yuyv422  min s=640x480 fps=5 max s=640x480 fps=30`;

const AVF_DEVICES = `[AVFoundation indev @ 0x7f8e1b] AVFoundation video devices:
[AVFoundation indev @ 0x7f8e1b] [0] FaceTime HD Camera
[AVFoundation indev @ 0x7f8e1b] [1] USB Microscope
[AVFoundation indev @ 0x7f8e1b] [2] Capture screen 0
[AVFoundation indev @ 0x7f8e1b] AVFoundation audio devices:
[AVFoundation indev @ 0x7f8e1b] [0] Built-in Microphone
: Input/output error`;

const AVF_MODES = `[avfoundation @ 0x7fb] Selected framerate (999.000000) is not supported by the device.
[avfoundation @ 0x7fb] Supported modes:
[avfoundation @ 0x7fb]   1280x720@[1.000000 30.000030]fps
[avfoundation @ 0x7fb]   1920x1080@[15.000000 29.970030]fps
1: Input/output error`;

const PROFILE = JSON.stringify({
  SPCameraDataType: [
    { _name: "USB Microscope", "spcamera_model-id": "UVC 1", "spcamera_unique-id": "0x14100000a1680990" },
    { _name: "FaceTime HD Camera", "spcamera_model-id": "FaceTime", "spcamera_unique-id": "3F45E80A" },
  ],
});

test("Windows: a camera is identified by its device path, and its JPEG mode is opened as JPEG", () => {
  const backend = directShowBackend((_program, args) =>
    args.includes("-list_devices") ? DSHOW_DEVICES : DSHOW_OPTIONS,
  );
  const cameras = backend.scan();
  expect(cameras.map(({ name }) => name)).toEqual(['USB2.0 7" Camera', "HDMI Capture"]);
  expect(cameras[0]!.uniqueId).toContain("usb#vid_a168&pid_09a9");
  expect(cameras[0]!.formats().map((f) => `${f.width}x${f.height}@${f.frameRate} ${f.type}`)).toEqual([
    "1920x1080@30 MJPG",
    "640x480@30 YUY2",
  ]);
  const native = cameras[0]!.output(0, true);
  expect(native).toMatchObject({ stream: "mjpeg", source: { pixelFormat: "i420" } });
  expect(native).toHaveProperty("source.args", expect.arrayContaining(["-vcodec", "mjpeg"]));
  expect(cameras[0]!.output(1, false)).toMatchObject({ stream: "bgra", width: 640 });
});

test("Windows: the functions of a device share its connection, and only a real serial number counts", () => {
  const paths = ["&mi_00#7&1b3e&0&0000", "&mi_02#7&1b3e&0&0002", "&mi_00#7&2c4f&0&0000", "#SN12"];
  const devices = paths.map(
    (path) =>
      `"Scope" (video)\n  Alternative name "@device_pnp_\\\\?\\usb#vid_a168&pid_09a9${path}#{65e8773d}\\global"`,
  );
  const cameras = directShowBackend(() => devices.join("\n")).scan();
  expect(cameras.map(({ serialNumber }) => serialNumber)).toEqual(["", "", "", "SN12"]);
  const connections = cameras.map(({ connectionId }) => connectionId);
  expect(connections.map((id) => connections.indexOf(id))).toEqual([0, 0, 2, 3]);
});

test("Windows: a mode is opened with an interval between frames that the camera accepts", () => {
  const modes = [
    ["640x480", "15", "15"],
    ["800x600", "15", "15"],
    ["800x600", "30", "30"],
    ["1280x1024", "5", "59.9999"],
  ];
  const options = modes.map(
    ([size, slowest, fastest]) =>
      `  pixel_format=yuyv422  min s=${size} fps=${slowest} max s=${size} fps=${fastest}`,
  );
  const backend = directShowBackend((_program, args) =>
    args.includes("-list_devices") ? DSHOW_DEVICES : options.join("\n"),
  );
  const camera = backend.scan()[0]!;
  const intervals = modes.map((_, index) => {
    const { source } = camera.output(index, false) as { source: { args: string[] } };
    const rate = source.args.indexOf("-framerate");
    return rate < 0 ? null : Math.floor(10_000_000 / Number(source.args[rate + 1]));
  });
  expect(intervals).toEqual([null, 666_667, 333_333, 166_667]);
});

test("macOS: names are matched with system ids, screens are skipped, and a shifted index is refused", () => {
  let devices = AVF_DEVICES;
  const backend = avFoundationBackend((program, args) => {
    if (program === "system_profiler") return PROFILE;
    return args.includes("-list_devices") ? devices : AVF_MODES;
  });
  const cameras = backend.scan();
  expect(cameras.map(({ name, uniqueId }) => [name, uniqueId])).toEqual([
    ["FaceTime HD Camera", "3F45E80A"],
    ["USB Microscope", "0x14100000a1680990"],
  ]);
  expect(cameras[1]!.formats()).toEqual([
    { width: 1280, height: 720, frameRate: 30, type: "NV12" },
    { width: 1920, height: 1080, frameRate: 29.97, type: "NV12" },
  ]);
  expect(cameras[1]!.output(1, true)).toMatchObject({ width: 1920, stream: "nv12" });
  devices = AVF_DEVICES.replace("[1] USB Microscope", "[1] Another Camera");
  expect(cameras[1]!.output(1, true)).toBe(-19);
});

test("macOS: cameras are listed even if the system reports no ids", () => {
  const backend = avFoundationBackend((program) =>
    program === "system_profiler" ? "system_profiler[81:9]: timed out" : AVF_DEVICES,
  );
  expect(backend.scan().map(({ uniqueId }) => uniqueId)).toEqual(["FaceTime HD Camera", "USB Microscope"]);
});

test("a command's stderr is returned only if its stdout is empty", () => {
  // A shell, because Node.js can take longer than the command's timeout to start on a busy machine.
  const write = (script: string) => ask("sh", ["-c", script]);
  expect(write("echo '{}'; echo 'a note' >&2")).toBe("{}\n");
  expect(write("echo '[0] Camera' >&2")).toBe("[0] Camera\n");
});
