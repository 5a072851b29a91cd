import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import type { Writable } from "node:stream";
import type { DeviceFormat } from "../api.ts";
import { usesBt709 } from "../pixels/raw-frame.ts";
import type { WifiCodec } from "../wifi/types.ts";

const BOUNDARY = "frame";
export const MULTIPART_TYPE = `multipart/x-mixed-replace; boundary=${BOUNDARY}`;
const MAX_WAITING_FRAMES = 2;

/** Encodes NV12 frames with ffmpeg and writes the stream to `output`, which is destroyed if ffmpeg fails. */
export function startStreamEncoder(codec: WifiCodec, mode: DeviceFormat, output: Writable) {
  const { width, height, frameRate } = mode;
  const bt709 = usesBt709(width, height);
  const matrix = bt709 ? "bt709" : "smpte170m";
  const input = `-probesize 32 -f rawvideo -pix_fmt nv12 -s ${width}x${height} -r ${frameRate} -i -`;
  const encoding =
    codec === "jpeg"
      ? `-vf scale=in_color_matrix=${matrix}:out_color_matrix=bt601 -pix_fmt yuvj420p -c:v mjpeg -q:v 4 ` +
        `-huffman default -thread_type slice -f mpjpeg -boundary_tag ${BOUNDARY}`
      : `-c:v libx264 -preset ultrafast -tune zerolatency -g ${Math.ceil(frameRate)} -colorspace ${matrix} ` +
        "-color_primaries bt709 -color_trc iec61966-2-1 -color_range tv -f h264";
  const args = `-loglevel quiet ${input} -threads 2 ${encoding} -flush_packets 1 -`.split(" ");
  const ffmpeg = spawn("ffmpeg", args, { stdio: ["pipe", "pipe", "ignore"], windowsHide: true });
  ffmpeg.on("error", () => output.destroy());
  ffmpeg.stdin.on("error", () => output.destroy());
  ffmpeg.stdout.pipe(output);
  let waiting = 0;
  return {
    /** False while the encoder or the client is behind. A camera skips frames then. */
    get ready() {
      return waiting < MAX_WAITING_FRAMES;
    },
    write(frame: Uint8Array) {
      waiting++;
      ffmpeg.stdin.write(frame, () => waiting--);
    },
    stop: () => void ffmpeg.kill("SIGKILL"),
  };
}

/** Random bytes in place of one frame. For Motion JPEG they continue the part that ffmpeg has opened. */
export function garbageFrame(codec: WifiCodec): Buffer {
  const bytes = randomBytes(2000);
  if (codec === "h264") return bytes;
  const headers = `Content-Length: ${bytes.length}\r\n\r\n`;
  return Buffer.concat([Buffer.from(headers), bytes, Buffer.from(`\r\n--${BOUNDARY}\r\n`)]);
}
