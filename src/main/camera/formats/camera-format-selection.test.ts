import { expect, test } from "vitest";
import type { CameraFormat } from "../../../shared/contract/camera.ts";
import { bestFormat } from "../listing/camera-listing.ts";
import { bestCameraFormat, buildCameraFormatAttemptPlan } from "./camera-format-selection.ts";

/** "1920x1080@30 MJPG 19": size, rate, type and index. */
function mode(text: string): CameraFormat {
  const [, width, height, frameRate, type, formatIndex] = /(\d+)x(\d+)@(\d+) (\S+) (\d+)/.exec(text)!;
  return {
    width: Number(width),
    height: Number(height),
    frameRate: Number(frameRate),
    type: type!,
    formatIndex: Number(formatIndex),
  };
}

const RGB = mode("1920x1080@30 RGB32 21");
const MJPG = mode("1920x1080@30 MJPG 19");
const YUY2 = mode("1920x1080@30 YUY2 20");
const NV12 = mode("1920x1080@30 NV12 22");
const UHD15 = "3840x2160@15 MJPG 30";

test.each([
  ["real time beats raw pixels", ["1920x1080@5 YUY2 18", "1920x1080@30 MJPG 19"], {}, 19],
  ["raw pixels win at equal rate", ["1920x1080@30 MJPG 19", "1920x1080@30 YUY2 20"], {}, 20],
  ["converted output prefers RGB", ["1920x1080@30 RGB32 21", "1920x1080@30 NV12 22"], {}, 21],
  [
    "native output prefers NV12",
    ["1920x1080@30 RGB32 21", "1920x1080@30 NV12 22"],
    { preferNativeYuv: true },
    22,
  ],
  ["a choppy 4K mode is no default beside real-time Full HD", [UHD15, "1920x1080@30 MJPG 19"], {}, 19],
  ["4K in real time is", ["3840x2160@30 MJPG 31", "1920x1080@30 MJPG 19"], {}, 31],
  ["without real-time Full HD the most pixels win", [UHD15, "1280x720@60 MJPG 10"], {}, 30],
  [
    "an exact wish wins",
    [UHD15, "2000x1500@20 MJPG 40"],
    { preferredWidth: 2000, preferredHeight: 1500 },
    40,
  ],
  ["a mode without a size is none", ["0x0@30 MJPG 1"], {}, undefined],
])("default mode: %s", (_name, modes, preferences, expected) => {
  expect(bestCameraFormat(modes.map(mode), preferences)?.formatIndex).toBe(expected);
});

test.each([
  [["3840x2160@60 MJPG 32", "2048x1536@20 MJPG 41", "2000x1500@20 MJPG 40"], 41],
  [["3840x2160@60 MJPG 32", "2000x1500@20 MJPG 40"], 40],
  [["3840x2160@60 MJPG 32", "3840x2160@30 MJPG 31", "1920x1080@30 MJPG 19"], 32],
])("a capillaroscope prefers the aspect ratio that it is calibrated for: %s", (modes, expected) => {
  expect(bestFormat(modes.map(mode), "CAPILLAROSCOPE")?.formatIndex).toBe(expected);
});

function plan(chosen: CameraFormat, formats: CameraFormat[], options = {}) {
  const takesNative = ({ type }: CameraFormat) => ["NV12", "YUY2", "MJPG"].includes(type);
  const attempts = buildCameraFormatAttemptPlan(chosen, formats, {
    nativeOutput: true,
    supportsNativeOutput: takesNative,
    ...options,
  });
  return attempts.map(({ phase, format }) => `${phase} ${format.formatIndex}`);
}

test("both delivery paths are tried at one frame rate before a slower rate", () => {
  expect(plan(NV12, [RGB, MJPG, YUY2, NV12])).toEqual([
    "native 22",
    "native 20",
    "native 19",
    "bgra 22",
    "bgra 20",
    "bgra 19",
    "bgra 21",
  ]);
  const [fast, slow] = [mode("3840x2160@60 MJPG 32"), mode("3840x2160@30 MJPG 31")];
  expect(plan(fast, [slow, fast, NV12])).toEqual(["native 32", "bgra 32", "native 31", "bgra 31"]);
  expect(plan(NV12, [RGB, NV12], { forceBgra: true })).toEqual(["bgra 22", "bgra 21"]);
  expect(plan(MJPG, [RGB, MJPG], { nativeOutput: false })).toEqual(["backend 19"]);
});
