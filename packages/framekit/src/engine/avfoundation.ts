import { randomUUID } from "node:crypto";
import { type DeviceFormat, RESULT_NO_DEVICE } from "../api.ts";
import type { Backend, CameraDevice } from "../backend.ts";
import { ffmpegOutput, streamOf } from "./ffmpeg.ts";
import { type Ask, ask, findProgram } from "./programs.ts";

/** The macOS backend. Cameras are opened by ffmpeg, which reports their names but not their ids. */
export function avFoundationBackend(run: Ask = ask): Backend {
  return {
    name: "avfoundation",
    path: findProgram("ffmpeg"),
    authorized: true,
    decodesJpeg: true,
    scan() {
      const scanId = randomUUID();
      const names = list(run);
      const ids = systemFacts(run);
      return names.map(({ index, name }) => {
        // Cameras with the same name have the same order in both lists.
        const at = ids.findIndex((camera) => camera.name === name);
        const [facts] = at < 0 ? [] : ids.splice(at, 1);
        return avFoundationDevice(index, name, facts, scanId, run);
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
  scanId: string,
  run: Ask,
): CameraDevice {
  let modes: DeviceFormat[] | undefined;
  const formats = () => {
    // No camera supports this rate, so ffmpeg's error message lists the supported modes.
    modes ??= parseAvFoundationFormats(
      run("ffmpeg", ["-hide_banner", "-f", "avfoundation", "-framerate", "999", "-i", String(index)]),
    );
    return modes;
  };
  const uniqueId = facts?.id ?? name;
  return {
    uniqueId,
    modelId: facts?.model ?? "",
    serialNumber: "",
    connectionId: `${uniqueId} ${scanId}`,
    name,
    type: "",
    formats,
    output(formatIndex, nativeOutput) {
      // Indexes shift when a camera is unplugged, and another camera would have another scale.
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

/** Parses ffmpeg's device list, without the screen capture devices. */
function parseAvFoundationDevices(text: string): { index: number; name: string }[] {
  const video = text.split("video devices:")[1]?.split("audio devices:")[0] ?? "";
  return Array.from(video.matchAll(/\] \[(\d+)\] (.+)/g), ([, index, name]) => ({
    index: Number(index),
    name: name!.trim(),
  })).filter(({ name }) => !name.startsWith("Capture screen"));
}

/** macOS converts any sensor format to NV12, so every size is offered as NV12. */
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
    // Without ids, cameras are identified by name.
  }
  return (cameras ?? []).map((camera) => ({
    name: camera._name ?? "",
    id: camera["spcamera_unique-id"] ?? "",
    model: camera["spcamera_model-id"] ?? "",
  }));
}
