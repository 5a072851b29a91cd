import { type DeviceFormat, RESULT_NO_DEVICE } from "../api.ts";
import type { Backend, CameraDevice } from "../backend.ts";
import { ffmpegOutput, streamOf } from "./ffmpeg.ts";
import { type Ask, ask, findProgram } from "./programs.ts";

/** Cameras of macOS: opened by ffmpeg, which knows their names but not their ids. */
export function avFoundationBackend(run: Ask = ask): Backend {
  return {
    name: "avfoundation",
    path: findProgram("ffmpeg"),
    authorized: true,
    decodesJpeg: true,
    scan() {
      const names = list(run);
      const ids = systemFacts(run);
      return names.map(({ index, name }) => {
        // Namesakes come in the same order in both lists.
        const at = ids.findIndex((camera) => camera.name === name);
        const [facts] = at < 0 ? [] : ids.splice(at, 1);
        return avFoundationDevice(index, name, facts, run);
      });
    },
  };
}

function list(run: Ask) {
  return parseAvFoundationDevices(
    run("ffmpeg", ["-hide_banner", "-f", "avfoundation", "-list_devices", "true", "-i", ""]),
  );
}

function avFoundationDevice(
  index: number,
  name: string,
  facts: { id: string; model: string } | undefined,
  run: Ask,
): CameraDevice {
  let modes: DeviceFormat[] | undefined;
  const formats = () => {
    // No camera has this rate, and the refusal lists those that it has.
    modes ??= parseAvFoundationFormats(
      run("ffmpeg", ["-hide_banner", "-f", "avfoundation", "-framerate", "999", "-i", String(index)]),
    );
    return modes;
  };
  return {
    uniqueId: facts?.id ?? name,
    modelId: facts?.model ?? "",
    name,
    type: "",
    formats,
    output(formatIndex, nativeOutput) {
      // The numbers move up when a camera is unplugged, and another camera's pictures have another scale.
      if (!list(run).some((camera) => camera.index === index && camera.name === name))
        return RESULT_NO_DEVICE;
      const format = formats()[formatIndex]!;
      const { width, height, frameRate, type } = format;
      const input = [
        ...["-f", "avfoundation", "-pixel_format", "nv12", "-video_size", `${width}x${height}`],
        ...["-framerate", String(frameRate), "-i", `${index}:none`],
      ];
      return ffmpegOutput({ input }, format, nativeOutput ? streamOf(type) : "bgra");
    },
  };
}

/** Reads ffmpeg's list of devices; captured screens are no cameras. */
function parseAvFoundationDevices(text: string): { index: number; name: string }[] {
  const video = text.split("video devices:")[1]?.split("audio devices:")[0] ?? "";
  return Array.from(video.matchAll(/\] \[(\d+)\] (.+)/g), ([, index, name]) => ({
    index: Number(index),
    name: name!.trim(),
  })).filter(({ name }) => !name.startsWith("Capture screen"));
}

/** The system converts to NV12 whatever the sensor sends, so every size is offered in it. */
function parseAvFoundationFormats(text: string): DeviceFormat[] {
  const formats = new Map<string, DeviceFormat>();
  for (const [mode, width, height, rate] of text.matchAll(/(\d+)x(\d+)@\[[\d.]+ ([\d.]+)\]fps/g)) {
    const frameRate = Math.round(Number(rate) * 100) / 100;
    formats.set(mode, { width: Number(width), height: Number(height), frameRate, type: "NV12" });
  }
  return [...formats.values()];
}

function systemFacts(run: Ask): { name: string; id: string; model: string }[] {
  let cameras: Record<string, string>[] | undefined;
  try {
    ({ SPCameraDataType: cameras } = JSON.parse(run("system_profiler", ["SPCameraDataType", "-json"])));
  } catch {
    // Cameras then go by their names.
  }
  return (cameras ?? []).map((camera) => ({
    name: camera._name ?? "",
    id: camera["spcamera_unique-id"] ?? "",
    model: camera["spcamera_model-id"] ?? "",
  }));
}
