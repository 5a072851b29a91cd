/*
 * Runs the Linux backend against a temporary folder tree in place of sysfs and a function in place
 * of the kernel's drivers; one test makes a real system call. The backend finds its nodes in the
 * tree and sends requests to the fake driver, which writes its answers into the request's own
 * buffer. Trees are collected in `folders` and removed after each test, while control values live
 * in the arrays that a test passes in, so a value that is set can be read back.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { v4l2Backend } from "./v4l2.ts";
import { driverAt, type Ioctl, systemIoctl, VIDIOC } from "./v4l2-ioctl.ts";

/**
 * Needs four characters, hence the space at the end of "Y16 ".
 */
const fourcc = (code: string) => Buffer.from(code).readInt32LE();
/**
 * Throws as a real request does, with `code` set. `driverAt` turns EINVAL and ENOTTY into
 * undefined and passes other codes on.
 */
const fail = (code: string) => {
  throw Object.assign(new Error(code), { code });
};

/** Sizes as the driver's words (type, then discrete or stepwise values), each with its frame intervals. */
const FORMATS: Record<string, [size: number[], ...intervals: number[][]][]> = {
  MJPG: [
    [
      [1, 1920, 1080],
      [1, 1, 30],
      [1, 333_667, 1e7],
    ],
    [[1, 640, 480]],
  ],
  YUYV: [
    [
      [1, 1920, 1080],
      [1, 1, 5],
    ],
  ],
  "Y16 ": [
    [
      [3, 32, 2592, 2, 32, 1944, 2],
      [3, 1, 30, 1, 5],
    ],
  ],
  pRAA: [[[1, 640, 480]]],
};

/** A camera driver. `controls` holds minimum, maximum, step, default and value by the low byte of the control id. */
function fakeDriver({
  capabilities = 0x04200001,
  colours = {},
  controls = {} as Record<number, number[]>,
} = {}): Ioctl {
  return (_path, request, data) => {
    // A view of the caller's memory, so that writing to it is the answer. This relies on
    // `driverAt`, whose buffer covers a whole ArrayBuffer from its start.
    const words = new Int32Array(data.buffer);
    // The meaning depends on the request: `first` is an index or a control id, and `code` and
    // `width` are set only for requests that list sizes or intervals.
    const [first = 0, code, width] = words;
    const sizes = Object.entries(FORMATS).find(([name]) => fourcc(name) === code)?.[1];
    // The ids start at 0x980900, whose low byte is 0, so the low byte of 0x980900 + 26 is 26.
    const control = controls[first & 255];
    // Missing values throw EINVAL before anything is written. That is how an enumeration ends and
    // how an unknown control is reported.
    const answer = (at: number, values: number[] | undefined) => words.set(values ?? fail("EINVAL"), at);
    switch (request) {
      case VIDIOC.QUERYCAP.number:
        return answer(22, [capabilities]);
      case VIDIOC.ENUM_FMT.number:
        return answer(11, Object.keys(FORMATS).map((name) => [fourcc(name)])[first]);
      case VIDIOC.ENUM_FRAMESIZES.number:
        return answer(2, sizes?.[first]?.[0]);
      case VIDIOC.ENUM_FRAMEINTERVALS.number:
        // The intervals follow the size in the same array, hence the 1 added to the index. 640x480
        // has none, so its first request already fails and its rate becomes 0.
        return answer(4, sizes?.find(([size]) => size.includes(width!))?.[first + 1]);
      case VIDIOC.TRY_FMT.number:
        return void Object.assign(words, colours);
      case VIDIOC.QUERYCTRL.number:
        return answer(10, control?.slice(0, 4));
      case VIDIOC.G_CTRL.number:
        return answer(1, control?.slice(4));
      default:
        // Only S_CTRL gets here. The value goes into the test's own array, where the next G_CTRL
        // finds it.
        control![4] = words[1]!;
    }
  };
}

const folders: string[] = [];
// Runs after failed tests too, so a fake clock cannot leak into the next test. `splice` empties
// the list, because removing a folder a second time would throw.
afterEach(() => {
  vi.useRealTimers();
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true });
});

/** A fake sysfs tree: USB devices by port, each with its nodes. */
function sysfs(devices: { socket: string; facts: Record<string, string>; nodes: string[] }[]): string {
  const root = mkdtempSync(join(tmpdir(), "framekit-sysfs-"));
  folders.push(root);
  const list = join(root, "video4linux");
  mkdirSync(list);
  for (const { socket, facts, nodes } of devices) {
    // The facts belong to the device's folder, but a node's `device` link leads to the interface
    // folder inside it, so the backend has to look one level up.
    const usbInterface = join(root, socket, `${socket}:1.0`);
    mkdirSync(usbInterface, { recursive: true });
    for (const [name, value] of Object.entries(facts)) writeFileSync(join(root, socket, name), `${value}\n`);
    for (const node of nodes) {
      mkdirSync(join(list, node));
      writeFileSync(join(list, node, "name"), "UVC Camera: UVC Came\n");
      symlinkSync(usbInterface, join(list, node, "device"));
    }
  }
  // The list and not the root is returned; tests reach a device's facts through "..".
  return list;
}

const oneCamera = (ioctl: Ioctl) =>
  v4l2Backend(sysfs([{ socket: "1-2", facts: {}, nodes: ["video0"] }]), ioctl);

test("modes use the program's format names; sizes without rates are kept, unsupported formats are not", () => {
  const [camera] = oneCamera(fakeDriver()).scan();
  // 1e7 / 333667 gives 29.97. Of the stepwise Y16 sizes only the largest is offered, 2592x1944,
  // and "pRAA" is dropped because it has no entry in the format table.
  expect(camera!.formats().map((f) => `${f.width}x${f.height}@${f.frameRate} ${f.type}`)).toEqual([
    "1920x1080@30 MJPG",
    "1920x1080@29.97 MJPG",
    "640x480@0 MJPG",
    "1920x1080@5 YUY2",
    "2592x1944@30 Y16",
  ]);
});

test("cameras have their product name and are distinguished by USB port; non-capture nodes are skipped", () => {
  const facts = { idVendor: "a168", idProduct: "0990", product: "Dino-Lite Premier" };
  const folder = sysfs([
    { socket: "1-2", facts, nodes: ["video10", "video11"] },
    { socket: "1-4", facts, nodes: ["video2"] },
    { socket: "codec", facts: {}, nodes: ["video20"] },
    { socket: "pipeline", facts: {}, nodes: ["video21"] },
  ]);
  // The first two lack the capture bit 0x1. The third has it, but also 0x20000000, which marks a
  // node that needs a media pipeline.
  const others: Record<string, number> = {
    "/dev/video11": 0x04a00000,
    "/dev/video20": 0x04204000,
    "/dev/video21": 0x24200001,
  };
  // For the other nodes `capabilities` is undefined, so the default of `fakeDriver` applies.
  const backend = v4l2Backend(folder, (path, ...request) =>
    fakeDriver({ capabilities: others[path] })(path, ...request),
  );
  // video2 comes before video10, so the nodes are ordered by number and not as text.
  expect(backend.scan().map(({ name, uniqueId }) => [name, uniqueId])).toEqual([
    ["Dino-Lite Premier", "usb#vid_a168&pid_0990#1-4:1.0"],
    ["Dino-Lite Premier", "usb#vid_a168&pid_0990#1-2:1.0"],
  ]);
});

test("a device's serial number and connection are the same for all its nodes, until it is plugged in again", () => {
  const facts = { idVendor: "a168", idProduct: "0990", serial: "A1", devnum: "5" };
  const folder = sysfs([{ socket: "1-2", facts, nodes: ["video0", "video2"] }]);
  const [camera, secondNode] = v4l2Backend(folder, fakeDriver()).scan();
  const { serialNumber, connectionId } = camera!;
  expect(serialNumber).toBe("A1");
  expect(secondNode).toMatchObject({ serialNumber, connectionId });
  // A new device number stands for plugging in again. The camera from the earlier scan must notice
  // it, so `connectionId` cannot be a value stored by `scan`.
  writeFileSync(join(folder, "../1-2/devnum"), "6\n");
  expect(camera!.connectionId).not.toBe(connectionId);
  expect(camera!.output(0, true)).toBe(-19);
});

test("a camera is not opened through a device number that another camera has taken over", () => {
  const folder = sysfs([
    { socket: "1-2", facts: { idVendor: "a168", idProduct: "0990" }, nodes: ["video0"] },
    { socket: "1-4", facts: { idVendor: "0c45", idProduct: "62c1" }, nodes: ["video2"] },
  ]);
  const [camera] = v4l2Backend(folder, fakeDriver()).scan();
  expect(camera!.output(0, true)).toMatchObject({ width: 1920, height: 1080, stream: "mjpeg" });
  rmSync(join(folder, "video0"), { recursive: true });
  expect(camera!.output(0, true)).toBe(-19);
  // The moved node keeps its link to port 1-4, so video0 exists again but leads to a different
  // device.
  renameSync(join(folder, "video2"), join(folder, "video0"));
  expect(camera!.output(0, true)).toBe(-19);
});

test("no cameras give an empty list; a failed query gives its reason", () => {
  expect(v4l2Backend("/nowhere/video4linux").scan()).toEqual([]);
  // EACCES is not taken for a missing entry. The camera is still listed, and the error appears
  // when its formats are read.
  const [camera] = oneCamera(() => fail("EACCES")).scan();
  expect(camera!.name).toBe("UVC Camera: UVC Came");
  expect(() => camera!.formats()).toThrow("EACCES");
});

// /dev/null knows no video requests. The buffer has the 104 bytes that are encoded in the request
// number.
test.runIf(process.platform === "linux")("a real system call reports its error code", () => {
  expect(() => systemIoctl("/dev/null", VIDIOC.QUERYCAP.number, Buffer.alloc(104))).toThrow("ENOTTY");
  expect(driverAt("/dev/null", systemIoctl)("QUERYCAP")).toBeUndefined();
});

// The keys are word positions in the whole structure: 8 is the colour space, 11 the encoding and
// 12 the quantization, if the pixel description starts at word 2. Colour space 8 is in no table
// and falls back to smpte170m.
test.each([
  ["sRGB, as USB cameras report", { 8: 8 }, "ispace=smpte170m:irange=tv"],
  ["BT.709 by its colour space", { 8: 3 }, undefined],
  ["BT.709 in full range", { 8: 8, 11: 2, 12: 1 }, "ispace=bt709:irange=pc"],
])("a high-definition YUV mode in %s is converted from %s", (_, colours, conversion) => {
  const [camera] = oneCamera(fakeDriver({ colours })).scan();
  // Mode 3 is the YUYV one, after three MJPG modes. Without a conversion the pattern finds
  // nothing, which gives undefined.
  expect(/ispace=\w+:irange=\w+/.exec(JSON.stringify(camera!.output(3, true)))?.[0]).toBe(conversion);
});

test("image controls: a value and its automatic switch form one control", () => {
  // Property 7 uses control 26 for its value and 12 for its switch; property 0 uses control 0 and
  // has no switch.
  const state = { 0: [-64, 64, 1, 0, -12], 12: [0, 1, 1, 1, 1], 26: [2800, 6500, 10, 4600, 4600] };
  const controls = oneCamera(fakeDriver({ controls: state })).scan()[0]!.controls!;
  expect(controls.range(7)).toEqual({ result: 0, min: 2800, max: 6500, step: 10, default: 4600, caps: 3 });
  expect(controls.get(7)).toEqual({ result: 0, value: 4600, flags: 1 });
  expect(controls.get(0)).toEqual({ result: 0, value: -12, flags: 2 });
  expect([controls.get(6).result, controls.range(1).result]).toEqual([-9, -9]);
  expect(controls.set(7, 5000, 2).result).toBe(0);
  expect(controls.get(7)).toEqual({ result: 0, value: 5000, flags: 2 });
  // Turning on the automatic switch ends the call before 3000 is sent, so the value stays at 5000.
  expect(controls.set(7, 3000, 1).result).toBe(0);
  expect(controls.get(7)).toEqual({ result: 0, value: 5000, flags: 1 });
});

// `waited` is 5000 ms for each control that is really asked. With all four silent, the camera is
// given up after two, which makes 10,000.
test.each([
  ["one control", [1], [0, -9, 0, 0], 5000],
  ["all controls", [0, 1, 2, 3], [-9, -9, -9, -9], 10_000],
])(
  "a camera that leaves %s unanswered is listed at once, and not waited for again",
  (_, silent, results, waited) => {
    vi.useFakeTimers();
    const range = [0, 9, 1, 5, 5];
    const driver = fakeDriver({ controls: { 0: range, 1: range, 2: range, 3: range } });
    const backend = oneCamera((path, request, data) => {
      if (request !== VIDIOC.QUERYCTRL.number || !silent.includes(data[0]!))
        return driver(path, request, data);
      // More than the 1000 ms after which a failure counts as a timeout; a faster one would be
      // thrown to the caller.
      vi.advanceTimersByTime(5000);
      fail("ETIMEDOUT");
    });
    const start = performance.now();
    expect(backend.scan()[0]!.formats()).toHaveLength(5);
    expect(performance.now() - start).toBe(0);
    // The second listing adds no waiting time, so the timed-out controls must be remembered
    // between scans.
    for (const _ of ["first listing", "next listing"]) {
      const controls = backend.scan()[0]!.controls!;
      expect([0, 1, 2, 3].map((property) => controls.range(property).result)).toEqual(results);
    }
    expect(performance.now() - start).toBe(waited);
  },
);
