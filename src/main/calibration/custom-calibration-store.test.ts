import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { expect, onTestFinished, test, vi } from "vitest";
import { readExifCaptureMetadata } from "../capture/metadata/exif-utils.ts";
import { CustomCalibrationStore } from "./custom-calibration-store.ts";

const VALUES = {
  sourceName: "Scope",
  magnification: 200,
  width: 8,
  height: 6,
  x1: 0,
  y1: 0,
  x2: 0.5,
  y2: 0,
  distanceMillimeters: 1,
};

/** Files are given relative to a root that holds the main folder "calibrations" and the home folder. */
function openStore(files: Record<string, object | string> = {}) {
  const root = fs.mkdtempSync(join(tmpdir(), "calibrations-"));
  onTestFinished(() => fs.rmSync(root, { recursive: true }));
  for (const [path, content] of Object.entries(files)) {
    fs.mkdirSync(join(root, path, ".."), { recursive: true });
    fs.writeFileSync(
      join(root, path),
      typeof content === "string" ? content : JSON.stringify({ ...VALUES, ...content }),
    );
  }
  const list = () =>
    (fs.readdirSync(root, { recursive: true }) as string[]).filter((path) => /\.j/.test(path)).sort();
  return { root, list, store: new CustomCalibrationStore(root, root) };
}

test("lists valid files of both folders, and removes a calibration from both", () => {
  const { store, root, list } = openStore({
    "calibrations/a.json": { id: "a", sourceName: "beta", magnification: "100" },
    "calibrations/narrow.json": { id: "narrow", width: 0.5 },
    "calibrations/broken.json": "{",
    ".vistrel/calibrations/a.json": { id: "a", sourceName: "Outdated" },
    ".vistrel/calibrations/a.jpg": "image",
    ".vistrel/calibrations/b.JSON": { id: "b", sourceName: "Alpha", focusPosition: 12.7 },
  });
  expect(store.listAll()).toMatchObject([
    { id: "b", focusPosition: 12 },
    { id: "a", sourceName: "beta", magnification: 100 },
  ]);
  expect(store.getCalibrationImagePath("a")).toBe(join(root, ".vistrel/calibrations/a.jpg"));

  expect(store.removeCalibration("../.vistrel/calibrations/a")).toBe(false);
  expect(store.removeCalibration("a")).toBe(true);
  expect(list()).toEqual(["calibrations/broken.json", "calibrations/narrow.json"]);
  expect(store.listAll().map(({ id }) => id)).toEqual(["b"]);
});

test("a JPEG is stored with its scale in EXIF, any other image unchanged", async () => {
  const { store } = openStore();
  const picture = sharp({ create: { width: 8, height: 6, channels: 3, background: "red" } });
  const save = (jpegBuffer: Buffer) => {
    const reference = store.createReference({ ...VALUES, focusPosition: 118 });
    store.saveCalibration({ reference, jpegBuffer, appVersion: "1", deviceName: "Scope", deviceId: "usb" });
    expect(store.listAll()).toContainEqual(reference);
    return fs.readFileSync(store.getCalibrationImagePath(reference.id)!);
  };
  expect(readExifCaptureMetadata(save(await picture.jpeg().toBuffer()))).toMatchObject({
    wholeWidthMillimeters: 2,
    magnification: 200,
    focusPosition: 118,
  });
  const png = await picture.png().toBuffer();
  expect(save(png)).toEqual(png);
});

test.each([
  [{ sourceName: " " }, "Source name required"],
  [{ magnification: "12px" }, "Invalid magnification"],
  [{ distanceMillimeters: 0 }, "Invalid distanceMillimeters"],
  [{ height: 0.9 }, "Invalid image dimensions"],
  [{ x1: null }, "Invalid calibration coordinates"],
  [{ y2: -0.002 }, "Calibration coordinates must be between 0 and 1"],
])("refuses %j", (change, message) => {
  expect(() => openStore().store.createReference({ ...VALUES, ...change })).toThrow(message);
});

test("a removal that fails halfway leaves both files in place", () => {
  const { store, list } = openStore({ "calibrations/a.json": { id: "a" }, "calibrations/a.jpeg": "image" });
  const { renameSync } = fs;
  const spy = vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    if (String(from).endsWith(".jpeg")) throw new Error("EBUSY");
    renameSync(from, to);
  });
  syncBuiltinESMExports();
  expect(() => store.removeCalibration("a")).toThrow("EBUSY");
  spy.mockRestore();
  syncBuiltinESMExports();
  expect(list()).toEqual(["calibrations/a.jpeg", "calibrations/a.json"]);
});
