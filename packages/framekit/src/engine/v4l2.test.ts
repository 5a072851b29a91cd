import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { parseV4l2Formats, v4l2Backend } from "./v4l2.ts";
import { v4l2Controls } from "./v4l2-controls.ts";

const INFO = `Driver Info:
	Driver name      : uvcvideo
	Capabilities     : 0x84a00001
		Video Capture
		Metadata Capture
	Device Caps      : 0x04200001
		Video Capture
`;

const FORMATS = `${INFO}ioctl: VIDIOC_ENUM_FMT
	Type: Video Capture

	[0]: 'MJPG' (Motion-JPEG, compressed)
		Size: Discrete 1920x1080
			Interval: Discrete 0.033s (30.000 fps)
			Interval: Discrete 0.067s (15.000 fps)
		Size: Discrete 640x480
	[1]: 'YUYV' (YUYV 4:2:2)
		Size: Discrete 1920x1080
			Interval: Discrete 0.200s (5.000 fps)
	[2]: 'Y16 ' (16-bit Greyscale)
		Size: Stepwise 32x32 - 2592x1944 with step 2/2
			Interval: Stepwise 0.033s - 0.200s with step 0.033s (5.000-30.000 fps)
	[3]: 'Y16 -BE' (16-bit Greyscale BE)
		Size: Discrete 640x480
			Interval: Discrete 0.033s (30.000 fps)
`;

const CONTROLS = `
User Controls

                     brightness 0x00980900 (int)    : min=-64 max=64 step=1 default=0 value=12
        white_balance_automatic 0x0098090c (bool)   : default=1 value=1
                           gain 0x00980913 (int)    : min=0 max=100 step=1 default=0 value=0
           power_line_frequency 0x00980918 (menu)   : min=0 max=2 default=1 value=1 (50 Hz)
      white_balance_temperature 0x0098091a (int)    : min=2800 max=6500 step=10 default=4600 value=4600 flags=inactive
`;

const folders: string[] = [];
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true });
});

/** A piece of sysfs: USB devices by socket, each with its nodes. */
function sysfs(devices: { socket: string; facts: Record<string, string>; nodes: string[] }[]): string {
  const root = mkdtempSync(join(tmpdir(), "framekit-sysfs-"));
  folders.push(root);
  const list = join(root, "video4linux");
  mkdirSync(list);
  for (const { socket, facts, nodes } of devices) {
    const usbInterface = join(root, socket, `${socket}:1.0`);
    mkdirSync(usbInterface, { recursive: true });
    for (const [name, value] of Object.entries(facts)) writeFileSync(join(root, socket, name), `${value}\n`);
    for (const node of nodes) {
      mkdirSync(join(list, node));
      writeFileSync(join(list, node, "name"), "UVC Camera: UVC Came\n");
      symlinkSync(usbInterface, join(list, node, "device"));
    }
  }
  return list;
}

test("modes carry the program's names; a size without rates is one too, a format that nobody can open is none", () => {
  expect(parseV4l2Formats(FORMATS).map((f) => `${f.width}x${f.height}@${f.frameRate} ${f.type}`)).toEqual([
    "1920x1080@30 MJPG",
    "1920x1080@15 MJPG",
    "640x480@0 MJPG",
    "1920x1080@5 YUY2",
    "2592x1944@30 Y16",
  ]);
});

test("cameras are named by their maker and told apart by their socket; nodes without pictures are left out", () => {
  const facts = { idVendor: "a168", idProduct: "0990", product: "Dino-Lite Premier" };
  const folder = sysfs([
    { socket: "1-2", facts, nodes: ["video10", "video11"] },
    { socket: "1-4", facts, nodes: ["video2"] },
    { socket: "codec", facts: {}, nodes: ["video20"] },
    { socket: "pipeline", facts: {}, nodes: ["video21"] },
  ]);
  const others: Record<string, string> = {
    "/dev/video11": INFO.replace("0x04200001", "0x04a00000").concat("ioctl: VIDIOC_ENUM_FMT\n"),
    "/dev/video20": FORMATS.replace("0x04200001", "0x04204000"),
    "/dev/video21": FORMATS.replace("0x04200001", "0x24200001"),
  };
  const backend = v4l2Backend(folder, (_program, args) => others[args[1]!] ?? FORMATS);
  expect(backend.scan().map(({ name, uniqueId }) => [name, uniqueId])).toEqual([
    ["Dino-Lite Premier", "usb#vid_a168&pid_0990#1-4:1.0"],
    ["Dino-Lite Premier", "usb#vid_a168&pid_0990#1-2:1.0"],
  ]);
});

test("a camera is not opened under a number that another one has taken over", () => {
  const folder = sysfs([
    { socket: "1-2", facts: { idVendor: "a168", idProduct: "0990" }, nodes: ["video0"] },
    { socket: "1-4", facts: { idVendor: "0c45", idProduct: "62c1" }, nodes: ["video2"] },
  ]);
  const [camera] = v4l2Backend(folder, () => FORMATS).scan();
  expect(camera!.output(0, true)).toMatchObject({ width: 1920, height: 1080, stream: "mjpeg" });
  rmSync(join(folder, "video0"), { recursive: true });
  expect(camera!.output(0, true)).toBe(-19);
  renameSync(join(folder, "video2"), join(folder, "video0"));
  expect(camera!.output(0, true)).toBe(-19);
});

test("a computer without any camera has an empty list; one that cannot be asked says why", () => {
  expect(v4l2Backend("/nowhere/video4linux").scan()).toEqual([]);
  const folder = sysfs([{ socket: "1-2", facts: {}, nodes: ["video0"] }]);
  const [camera] = v4l2Backend(folder, () => "Cannot open device /dev/video0, exiting.").scan();
  expect(camera!.name).toBe("UVC Camera: UVC Came");
  expect(() => camera!.formats()).toThrow("Cannot open device /dev/video0");
});

test("image controls: the automatic switch belongs to its value", () => {
  const asked: string[] = [];
  const controls = v4l2Controls("/dev/video0", (_program, args) => {
    asked.push(args.slice(2).join(" "));
    return args.includes("--list-ctrls") ? CONTROLS : "";
  });
  expect(controls.range(7)).toEqual({ result: 0, min: 2800, max: 6500, step: 10, default: 4600, caps: 3 });
  expect(controls.get(7)).toEqual({ result: 0, value: 4600, flags: 1 });
  expect(controls.get(0)).toEqual({ result: 0, value: 12, flags: 2 });
  expect(controls.get(6).result).toBe(-9);
  expect(controls.set(7, 5000, 2).result).toBe(0);
  expect(controls.set(7, 5000, 1).result).toBe(0);
  expect(asked.filter((line) => line.startsWith("--set"))).toEqual([
    "--set-ctrl white_balance_automatic=0",
    "--set-ctrl white_balance_temperature=5000",
    "--set-ctrl white_balance_automatic=1",
  ]);
});

test("image controls: a camera that hangs is asked once, not for every property", () => {
  const run = vi.fn(() => {
    throw new Error("v4l2-ctl could not be asked: ETIMEDOUT");
  });
  const controls = v4l2Controls("/dev/video0", run);
  expect(() => controls.range(0)).toThrow("ETIMEDOUT");
  expect(controls.range(1).result).toBe(-9);
  expect(run).toHaveBeenCalledOnce();
});
