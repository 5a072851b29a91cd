// System calls to Linux video drivers. `v4l2-ctl` is no alternative: it queries every control before any command,
// so one control that a camera leaves unanswered makes the whole camera unusable.
import { closeSync, constants, openSync } from "node:fs";
import { createRequire } from "node:module";
import { getSystemErrorName } from "node:util";

/** Sends a request to the driver of a device node, which writes its response into `data`. Throws with `code` set. */
export type Ioctl = (path: string, request: number, data: Buffer) => void;

const READ = 2;
const READ_WRITE = 3;

/** A request number, and the size of its structure, which is part of that number. */
function request(direction: number, number: number, size: number) {
  return { number: ((direction << 30) | (size << 16) | ("V".charCodeAt(0) << 8) | number) >>> 0, size };
}

/** The index of the first word of a format's pixel description, which is aligned like a pointer. */
export const PIXEL_FORMAT_WORD = process.arch === "arm" || process.arch === "ia32" ? 1 : 2;

export const VIDIOC = {
  QUERYCAP: request(READ, 0, 104),
  ENUM_FMT: request(READ_WRITE, 2, 64),
  G_CTRL: request(READ_WRITE, 27, 8),
  S_CTRL: request(READ_WRITE, 28, 8),
  QUERYCTRL: request(READ_WRITE, 36, 68),
  TRY_FMT: request(READ_WRITE, 64, 4 * PIXEL_FORMAT_WORD + 200),
  ENUM_FRAMESIZES: request(READ_WRITE, 74, 44),
  ENUM_FRAMEINTERVALS: request(READ_WRITE, 75, 52),
};

/**
 * Sends a request to one device. Its structure is given and returned as 32-bit words, the type of all fields in use.
 * Undefined if the driver has no such entry or does not know the request.
 */
export type Driver = (name: keyof typeof VIDIOC, ...words: number[]) => Int32Array | undefined;

export function driverAt(path: string, ioctl: Ioctl): Driver {
  return (name, ...input) => {
    const words = new Int32Array(VIDIOC[name].size / 4);
    words.set(input);
    try {
      ioctl(path, VIDIOC[name].number, Buffer.from(words.buffer));
      return words;
    } catch (error) {
      if (["EINVAL", "ENOTTY"].includes((error as NodeJS.ErrnoException).code ?? "")) return undefined;
      throw error;
    }
  };
}

let libc: { ioctl(file: number, request: number, data: Buffer): number; errno(): number } | undefined;

/** Loaded with the first device, so that other systems never need the native addon. */
function loadLibc() {
  const koffi: typeof import("koffi") = createRequire(import.meta.url)("koffi");
  const ioctl = koffi.load("libc.so.6").func("int ioctl(int file, unsigned long request, void *data)");
  return { ioctl, errno: () => koffi.errno() };
}

export const systemIoctl: Ioctl = (path, request, data) => {
  libc ??= loadLibc();
  const file = openSync(path, constants.O_RDWR | constants.O_NONBLOCK);
  try {
    if (libc.ioctl(file, request, data) >= 0) return;
    const code = getSystemErrorName(-libc.errno());
    throw Object.assign(new Error(`${code}: the driver of ${path} refused a request`), { code });
  } finally {
    closeSync(file);
  }
};
