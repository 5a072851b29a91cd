/*
 * Pins the order in which uniqueCaptureTarget tries names, using an exists function backed by a
 * list instead of the disk.
 */
import { expect, test } from "vitest";
import { uniqueCaptureTarget } from "./capture-file-target.ts";

const UUID = "12345678-1234-1234-1234-123456789abc";

function nameBeside(taken: string[], requested = "L2_A.jpeg", uuid: string | undefined = UUID) {
  // Cuts off the eight characters of "/photos/", so tests can list bare file names.
  return uniqueCaptureTarget("/photos", requested, uuid, (path) => taken.includes(path.slice(8))).fileName;
}

test("a taken name gets the start of the capture's UUID, then a number", () => {
  expect(nameBeside([])).toBe("L2_A.jpeg");
  expect(nameBeside(["L2_A.jpeg"])).toBe("L2_A_12345678.jpeg");
  expect(nameBeside(["L2_A.jpeg", "L2_A_12345678.jpeg"])).toBe("L2_A_12345678_1.jpeg");
  expect(nameBeside(["L2_A.jpeg", "L2_A_12345678.jpeg", "L2_A_12345678_1.jpeg"])).toBe(
    "L2_A_12345678_2.jpeg",
  );
  // An empty UUID falls back to "capture". A name without an extension gets .jpeg once it needs a
  // suffix.
  expect(nameBeside(["L2_A.jpeg"], "L2_A.jpeg", "")).toBe("L2_A_capture.jpeg");
  expect(nameBeside(["L2_A"], "L2_A")).toBe("L2_A_12345678.jpeg");
});

test("a folder in which every name is taken is refused", () => {
  let asked = 0;
  const taken = () => {
    asked++;
    return true;
  };
  expect(() => uniqueCaptureTarget("/photos", "L2_A.jpeg", UUID, taken)).toThrow(
    "Could not allocate a unique capture filename",
  );
  // The requested name, the marked one and 9999 numbered ones.
  expect(asked).toBe(10_001);
});
