// A 1080p camera for the benchmarks, which the program opens like any other camera on Linux. Replaced are only the
// driver's answers and ffmpeg's V4L2 input. The pictures show the time at which they were taken.
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";
import { findProgram } from "../packages/framekit/src/engine/programs.ts";
import { MovingPicture } from "../packages/framekit/src/simulation/moving-picture.ts";
import { ALL_FEATURES } from "./all-features.ts";

export const [WIDTH, HEIGHT] = [1920, 1080];
const FRAMES_PER_SECOND = 30;
/** The pictures that Linux keeps for a busy program. */
const DRIVER_BUFFERS = 32;

/** The time is a row of black and white fields, one for each bit, the lowest first. */
export const TIME_BITS = 10;
export const TIME_UNIT_MS = 2;
export const FIELD = 16;

/** Encodes I420 frames. Each row of blocks is coded on its own, so that it can be replaced. */
function encode(frames: Buffer, height: number): Buffer {
  const input = `-f rawvideo -pix_fmt yuvj420p -s ${WIDTH}x${height} -i -`;
  const coding = "-c:v mjpeg -qmin 1 -q:v 2 -huffman default -thread_type slice -threads 2 -f mjpeg -";
  return execFileSync("ffmpeg", `-v error ${input} ${coding}`.split(" "), {
    input: frames,
    maxBuffer: 2 ** 28,
  });
}

function compressedData(jpeg: Buffer): number {
  const header = jpeg.indexOf(Buffer.of(0xff, 0xda)) + 2;
  return header + jpeg.readUInt16BE(header);
}

/** The first row of blocks for each time, all of the same length. */
function encodeTimes(): Buffer[] {
  const size = WIDTH * FIELD * 1.5;
  const frames = Buffer.alloc(size * 2 ** TIME_BITS, 128);
  for (let time = 0; time < 2 ** TIME_BITS; time++)
    for (let y = 0; y < FIELD; y++)
      for (let bit = 0; bit < TIME_BITS; bit++) {
        const start = time * size + y * WIDTH + bit * FIELD;
        frames.fill((time >> bit) & 1 ? 255 : 0, start, start + FIELD);
      }
  const jpegs = encode(frames, FIELD);
  const rows: Buffer[] = [];
  for (let start = 0; start < jpegs.length; ) {
    const end = jpegs.indexOf(Buffer.of(0xff, 0xd9), start);
    const jpeg = jpegs.subarray(start, end);
    rows.push(jpeg.subarray(compressedData(jpeg)));
    start = end + 2;
  }
  const length = Math.max(...rows.map((row) => row.length));
  // Any number of fill bytes may precede the marker that ends the row.
  return rows.map((row) => Buffer.concat([row, Buffer.alloc(length - row.length, 0xff)]));
}

/** One JPEG, with a function that writes the current time into it. */
export function makeJpeg() {
  const frame = Buffer.alloc(WIDTH * HEIGHT * 1.5);
  new MovingPicture(WIDTH, HEIGHT, "i420", 7).draw(frame, 0, "clear");
  const jpeg = encode(frame, HEIGHT);
  const rows = encodeTimes();
  const start = compressedData(jpeg);
  const secondRow = jpeg.indexOf(Buffer.of(0xff, 0xd0), start);
  const data = Buffer.concat([jpeg.subarray(0, start), rows[0]!, jpeg.subarray(secondRow)]);
  const setTime = () => {
    const row = rows[Math.floor(Date.now() / TIME_UNIT_MS) % rows.length]!;
    row.copy(data, start);
    return { row, start };
  };
  return { data, setTime };
}

/** Passes every other call on to the real ffmpeg. */
const FFMPEG = (socket: string) => `#!/bin/sh
count=$#
while [ $count -gt 0 ]; do
  if [ "$2" = v4l2 ]; then
    while [ "$1" != -i ]; do shift; count=$((count - 1)); done
    set -- "$@" -f mpjpeg -i "unix:${socket}"
    shift; count=$((count - 1))
  else
    set -- "$@" "$1"
  fi
  shift; count=$((count - 1))
done
exec "${findProgram("ffmpeg")}" "$@"
`;

/** `options` start the program with this camera, which has a calibration profile. */
export function connectMjpegCamera({ data, setTime }: ReturnType<typeof makeJpeg>) {
  const folder = mkdtempSync(join(tmpdir(), "vistrel-camera-"));
  const usb = join(folder, "usb");
  const node = join(folder, "video4linux/video0");
  const programs = join(folder, "bin");
  for (const path of [join(usb, "1:1.0"), node, programs]) mkdirSync(path, { recursive: true });
  symlinkSync(join(usb, "1:1.0"), join(node, "device"));
  const facts = { idVendor: "0c45", idProduct: "62c1", product: "Toproview DM023" };
  for (const [name, value] of Object.entries(facts)) writeFileSync(join(usb, name), value);

  const socket = join(folder, "pictures");
  writeFileSync(join(programs, "ffmpeg"), FFMPEG(socket), { mode: 0o755 });
  const server = createServer((reader) => {
    const timer = setInterval(() => {
      if (reader.writableLength > DRIVER_BUFFERS * data.length) return;
      setTime();
      const header = `--frame\r\nContent-Type: image/jpeg\r\nContent-Length: ${data.length}\r\n\r\n`;
      reader.write(Buffer.concat([Buffer.from(header), data, Buffer.from("\r\n")]));
    }, 1000 / FRAMES_PER_SECOND);
    reader.on("error", () => {}).on("close", () => clearInterval(timer));
  }).listen(socket);

  return {
    options: {
      ...ALL_FEATURES,
      entry: fileURLToPath(new URL("../dist/main-with-camera.js", import.meta.url)),
      env: {
        ...ALL_FEATURES.env,
        PATH: [programs, process.env.PATH].join(delimiter),
        FRAMEKIT_SIMULATION: "off",
        CAMERA_SYSFS: join(folder, "video4linux"),
      },
    },
    disconnect() {
      server.close();
      rmSync(folder, { recursive: true });
    },
  };
}
