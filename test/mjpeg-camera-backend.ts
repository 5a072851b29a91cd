// The Linux backend with the camera of `mjpeg-camera.ts`, in the benchmarks' copy of the program.
import { v4l2Backend } from "../packages/framekit/src/engine/v4l2.ts";
import { type Ioctl, VIDIOC } from "../packages/framekit/src/engine/v4l2-ioctl.ts";

/** The first entry of each list, by the index of its first word: one JPEG mode of 1920x1080 at 30 frames a second. */
const RESPONSES = new Map([
  [VIDIOC.QUERYCAP.number, [22, 0x04200001]],
  [VIDIOC.ENUM_FMT.number, [11, Buffer.from("MJPG").readInt32LE()]],
  [VIDIOC.ENUM_FRAMESIZES.number, [2, 1, 1920, 1080]],
  [VIDIOC.ENUM_FRAMEINTERVALS.number, [4, 1, 1, 30]],
]);

const ioctl: Ioctl = (_path, request, data) => {
  const words = new Int32Array(data.buffer);
  const [start, ...values] = RESPONSES.get(request) ?? [];
  if (start === undefined || words[0] !== 0) throw Object.assign(new Error("EINVAL"), { code: "EINVAL" });
  words.set(values, start);
};

export const platformBackend = () => v4l2Backend(process.env.CAMERA_SYSFS, ioctl);
