// A video file that acts as a live sensor: the browser reads its two frames over and over as a camera, and the time
// is written into both as a row of black and white fields.
import { closeSync, openSync, writeSync } from "node:fs";
import { MovingPicture } from "../packages/framekit/src/simulation/moving-picture.ts";

export const TIME_BITS = 28;
export const FIELD = 16;

const FRAME = Buffer.from("FRAME\n");

/** Returns its stop. */
export function startFakeSensor(path: string, width: number, height: number): () => void {
  const header = Buffer.from(`YUV4MPEG2 W${width} H${height} F30:1 Ip A1:1 C420jpeg\n`);
  const picture = new MovingPicture(width, height, "i420", 7);
  const file = openSync(path, "w");
  const starts: number[] = [];
  let length = writeSync(file, header);
  for (const seconds of [0, 0.5]) {
    const frame = Buffer.alloc(width * height * 1.5);
    picture.draw(frame, seconds, "clear");
    starts.push(length + FRAME.length);
    length += writeSync(file, Buffer.concat([FRAME, frame]));
  }
  const row = Buffer.alloc(TIME_BITS * FIELD);
  const writeTime = () => {
    const now = BigInt(Date.now());
    for (let bit = 0; bit < TIME_BITS; bit++)
      row.fill((now >> BigInt(bit)) & 1n ? 235 : 16, bit * FIELD, (bit + 1) * FIELD);
    for (const start of starts)
      for (let y = 0; y < FIELD; y++) writeSync(file, row, 0, row.length, start + y * width);
  };
  const timer = setInterval(writeTime, 2);
  return () => {
    clearInterval(timer);
    closeSync(file);
  };
}
