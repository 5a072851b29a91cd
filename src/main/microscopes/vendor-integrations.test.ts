/*
 * Exercises VendorIntegrations against fake SDKs: camera types, binding, magnification, the
 * capture button and the choice of backend. Most tests go through bind, which records a first
 * camera scan, queues a device refresh and then a bind, and runs the fake clock until both settle.
 * The readings and calls it returns stay connected to the integration, so a test changes them
 * afterwards to alter what the SDK reports. The ids A and B share vendor and product id and differ
 * in the serial part, which separates a match by id from a match by model.
 */
import type { DinoLiteBackendChoice, VendorCalls } from "@quillon/framekit";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DEVICE } from "../../../test/fake-camera.ts";
import { fakeVendorSdks } from "../../../test/vendor-sdks.ts";
import type { CameraDescriptor, CameraType } from "../../shared/contract/camera.ts";
import { classifyCamera } from "./classify-camera.ts";
import { DEGRADED_AFTER_FAILED_READS, type DinoLiteLibraries } from "./dino-lite/dino-lite.ts";
import { SDK_TIMEOUT_MS } from "./sdk-calls.ts";
import { VendorIntegrations } from "./vendor-integrations.ts";

// SDK timeouts run on this fake clock, so a call that hangs costs no real waiting time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const A = "usb#vid_a168&pid_1001#serial-a";
const B = "usb#vid_a168&pid_1001#serial-b";
const FULL_HD = { width: 1920, height: 1080 };
const camera = (type: CameraType, deviceId = A): CameraDescriptor => ({ ...DEVICE, type, deviceId });
const DINO = camera("DINO_LITE");
/**
 * Never settles, so the SDK timeout is what ends a call that returns it.
 */
const hang = () => new Promise<never>(() => {});
const fail = () => {
  throw new Error("SDK failure");
};

async function bind(
  selected: CameraDescriptor,
  changes: VendorCalls = {},
  ids = [A],
  libraries?: DinoLiteLibraries,
) {
  const { readings, calls } = fakeVendorSdks(...ids);
  // Object.assign returns calls itself, so a function that a test replaces on calls later is the
  // one the integration uses next.
  const vendor = new VendorIntegrations(Object.assign(calls, changes), libraries);
  // The first scan fixes which cameras count as present at the start. The selected one is among
  // them, so a failed bind here does not ask for a restart.
  vendor.recordGenericCameraScan([selected]);
  void vendor.refreshNativeDeviceCaches();
  // Not awaited yet: a hanging SDK call settles only once the timers below have run.
  const result = vendor.bindToSelectedCamera(selected);
  await vi.runAllTimersAsync();
  return { vendor, readings, calls, result: await result };
}

// The second id ends in the same a168 and 09a9 as the first. With /dev/video0 there are no USB ids
// to go by, so the name decides. In the last row a168 is the product id, which does not make the
// camera a Dino-Lite.
test.each([
  ["usb#VID_A168&PID_09A9#1", "USB Camera", "DINO_LITE"],
  ["0x14200000a16809a9", "USB Camera", "DINO_LITE"],
  ["/dev/video0", "Dino-Lite Edge", "DINO_LITE"],
  ["/dev/video0", "Smart G-Scope", "GSCOPE"],
  ["/dev/video0", "SmartGScope", "GSCOPE"],
  ["/dev/video0", "Inspectis Capillaroscope G2", "CAPILLAROSCOPE"],
  ["usb#vid_0c45&pid_a168", "Imaging Scope", "GENERIC"],
])("%s named %s is of type %s", (deviceId, deviceName, type) => {
  expect(classifyCamera({ deviceId, deviceName })).toBe(type);
});

// Each row breaks one step of the bind. In "two equal units" the camera's id ends in #c, which the
// SDK does not list, so A and B both match by model. In "two units with one id" the exact match
// itself finds two devices.
test.each<[string, CameraDescriptor, VendorCalls, string[], string]>([
  [
    "no SDK",
    DINO,
    { dinoLiteInitAsync: undefined, dinoLiteDevicesAsync: undefined },
    [A],
    "dinoWarningUnavailable",
  ],
  ["initialization throws", DINO, { dinoLiteInitAsync: fail }, [A], "dinoWarningInitializationFailed"],
  ["another model", DINO, {}, ["usb#vid_a168&pid_2002#x"], "dinoWarningUnavailable"],
  ["two equal units", camera("DINO_LITE", "usb#vid_a168&pid_1001#c"), {}, [A, B], "dinoWarningAmbiguous"],
  ["two units with one id", DINO, {}, [A, A], "dinoWarningAmbiguous"],
  ["refusal", DINO, { dinoLiteSelectDeviceAsync: async () => false }, [A], "dinoWarningSelectionFailed"],
  ["enumeration hangs", camera("GSCOPE"), { gscopeDevicesAsync: hang }, [A], "gScopeWarningUnavailable"],
  [
    "selection hangs",
    camera("GSCOPE"),
    { gscopeSelectDeviceAsync: hang },
    [A],
    "gScopeWarningSelectionFailed",
  ],
  ["no device", camera("CAPILLAROSCOPE"), {}, [], "capillaroscopeWarningUnavailable"],
])(
  "a failed bind warns and leaves no reading or button: %s",
  async (_name, selected, changes, ids, warningKey) => {
    const { vendor, readings, result } = await bind(selected, changes, ids);
    expect(result).toEqual({ ok: false, warningKey, warning: expect.any(String) });
    // The count rises although nothing is bound, so the poll below must stay false.
    readings.presses += 1;
    expect(vendor.pollHardwareCapture(selected)).toBe(false);
    expect(vendor.dinoLite.readMagnification(selected, FULL_HD)).toBeNull();
    expect(vendor.gscope.readGScopeMagnification(selected, FULL_HD)).toBeNull();
    expect((await vendor.dinoLite.toggleLed()).supported).toBe(false);
  },
);

test("of two equal units the one with the camera's id is bound, and answers for that camera only", async () => {
  const dinoLiteGetFovx = vi.fn(() => 7.8237);
  // A is listed second, so its SDK index is 1. Choosing the first device of the same model would
  // give 0.
  const { vendor, readings } = await bind(DINO, { dinoLiteGetFovx }, [B, A]);
  readings.amr = 50.1267;
  expect(vendor.dinoLite.readMagnification(DINO, FULL_HD)).toMatchObject({
    magnification: 50.13,
    wholeWidthMillimeters: 7.8237,
  });
  // The SDK gets the device index, the magnification already rounded from 50.1267 to 50.13, and
  // the frame width in pixels.
  expect(dinoLiteGetFovx.mock.calls).toEqual([[1, 50.13, 1920]]);
  expect(vendor.dinoLite.readMagnification(camera("DINO_LITE", B), FULL_HD)).toBeNull();
});

test("a second unit that the SDK misses is not bound to the first unit's readings", async () => {
  const { vendor } = await bind(DINO);
  const second = camera("DINO_LITE", B);
  // A is in the scan as a camera of its own, which rules it out as a model match for B. B was not
  // in the first scan, hence the restart warning.
  vendor.recordGenericCameraScan([DINO, second]);
  expect((await vendor.bindToSelectedCamera(second)).warningKey).toBe("dinoWarningRestartRequired");
  expect(vendor.dinoLite.readMagnification(second, FULL_HD)).toBeNull();
});

test("the table gives the field of view only when the SDK has no function for it", async () => {
  const { vendor, calls } = await bind(DINO);
  const width = () => vendor.dinoLite.readMagnification(DINO, FULL_HD)?.wholeWidthMillimeters;
  expect(width()).toBe(1.95);
  // A function that exists but throws gives null; the table's 1.95 does not step in for it.
  calls.dinoLiteGetFovx = fail;
  expect(width()).toBeNull();
});

// The first selection, of A at index 0, times out and is refused, and B is then bound at index 1.
// When the first one completes after all, the SDK has switched to A, so readings under B's binding
// would be A's.
test("a selection that completes after its timeout ends the binding to the other unit", async () => {
  let complete!: (accepted: boolean) => void;
  const late = () => new Promise<boolean>((resolve) => (complete = resolve));
  const { vendor, calls } = await bind(DINO, { dinoLiteSelectDeviceAsync: late }, [A, B]);
  calls.dinoLiteSelectDeviceAsync = async () => true;
  const other = camera("DINO_LITE", B);
  expect((await vendor.bindToSelectedCamera(other)).ok).toBe(true);
  complete(true);
  // Advancing by 0 ms lets the late selection's continuation run before the check.
  await vi.advanceTimersByTimeAsync(0);
  expect(vendor.dinoLite.readMagnification(other, FULL_HD)).toBeNull();
});

test("a bind waits for the one before it, and replaces it", async () => {
  const { vendor, calls } = await bind(camera("GENERIC"));
  // The delay is half the timeout, so the selection succeeds, but slowly enough for the second
  // bind to be queued behind it. The last argument of setTimeout is the value passed to resolve.
  calls.dinoLiteSelectDeviceAsync = () =>
    new Promise((resolve) => setTimeout(resolve, SDK_TIMEOUT_MS / 2, true));
  void vendor.bindToSelectedCamera(DINO);
  void vendor.bindToSelectedCamera(camera("GSCOPE"));
  await vi.advanceTimersByTimeAsync(10);
  // Without the queue the G-Scope would already be selected here, while the Dino-Lite selection is
  // still waiting.
  expect(vendor.diagnosticsState().gscope.selectedIndex).toBeNull();
  await vi.runAllTimersAsync();
  expect(vendor.diagnosticsState()).toMatchObject({
    dinoLite: { selectedIndex: null },
    gscope: { selectedIndex: 0 },
  });
  expect(vendor.bindInProgress).toBe(false);
});

// The first scan holds just "webcam", so A counts as plugged in later, and the SDK's device list
// is empty.
test("a Dino-Lite that the SDK misses after it was plugged in later asks for a restart", async () => {
  const { vendor } = await bind(camera("GENERIC", "webcam"), {}, []);
  expect((await vendor.bindToSelectedCamera(DINO)).warningKey).toBe("dinoWarningRestartRequired");
});

test.each<[string, Partial<DinoLiteBackendChoice>, string[], object]>([
  ["DNX", { ok: true, backend: "windows-dnx" }, [A], { ok: true, inits: 0, backend: "windows-dnx" }],
  ["libdinolite", { ok: true, backend: "windows-libdinolite" }, [A], { ok: true, inits: 1 }],
  ["no driver", { ok: true, backend: "windows-libdinolite" }, [], { ok: false, needsDriverSetup: true }],
  ["DNX fails to load", { ok: false, dnxLoadAttempted: true }, [A], { ok: false, dnxLoadFailed: true }],
])("on Windows the product id chooses the backend: %s", async (_name, choice, ids, expected) => {
  const dinoLiteInitAsync = vi.fn(async () => true);
  const dinoLiteSelectBackendForProductId = vi.fn(() => choice as DinoLiteBackendChoice);
  const { vendor, result } = await bind(DINO, { dinoLiteInitAsync, dinoLiteSelectBackendForProductId }, ids, {
    dinoLite: { ok: true, path: "", reason: "", backend: "windows-libdinolite" },
    dinoLiteDnxPath: "DNX.dll",
  });
  // 0x1001 is the product id in A, read as a hexadecimal number.
  expect(dinoLiteSelectBackendForProductId.mock.calls).toEqual([[0x1001, "DNX.dll"]]);
  const { backend, needsDriverSetup, dnxLoadFailed } = vendor.dinoLite;
  const inits = dinoLiteInitAsync.mock.calls.length;
  // These two defaults come before the spread, so a row states a flag only where it expects true.
  expect({ ok: result.ok, inits, backend, needsDriverSetup, dnxLoadFailed }).toMatchObject({
    needsDriverSetup: false,
    dnxLoadFailed: false,
    ...expected,
  });
});

test.each<CameraType>(["DINO_LITE", "GSCOPE", "CAPILLAROSCOPE"])(
  "the button of a %s fires once per press",
  async (type) => {
    const { vendor, readings } = await bind(camera(type));
    const poll = () => vendor.pollHardwareCapture(camera(type));
    expect(poll()).toBe(false);
    readings.presses += 1;
    // The array evaluates its polls in order: the first sees the higher count and stores it, so
    // the second finds no rise.
    expect([poll(), poll()]).toEqual([true, false]);
    // A failed read is no press, and neither is the recovery from it.
    readings.presses = -1;
    expect(poll()).toBe(false);
    readings.presses = 1;
    // VendorSdk.pollButton kept the last valid count through the failed read, so 1 is not compared
    // with -1.
    expect(poll()).toBe(false);
  },
);

test("a press while MicroTouch is off never fires, and the LED reports its new state", async () => {
  const { vendor, readings } = await bind(DINO);
  expect(await vendor.dinoLite.setMicrotouch(false)).toEqual({ supported: true, enabled: false });
  readings.presses += 1;
  expect(vendor.pollHardwareCapture(DINO)).toBe(false);
  await vendor.dinoLite.setMicrotouch(true);
  // The press made while MicroTouch was off must not be delivered late once it is on again.
  expect(vendor.pollHardwareCapture(DINO)).toBe(false);
  expect(await vendor.dinoLite.toggleLed()).toEqual({ supported: true, toggled: true, ledOn: false });
});

test("only a Dino-Lite that had readings degrades, and only after many failures in a row", async () => {
  const { vendor, readings } = await bind(DINO);
  const degradedAfter = (amr: number, reads: number) => {
    readings.amr = amr;
    for (let read = 0; read < reads; read++) vendor.dinoLite.readMagnification(DINO, FULL_HD);
    return vendor.dinoLite.degraded;
  };
  // Without an earlier good reading, even 100 failures leave the flag false.
  expect(degradedAfter(0, 100)).toBe(false);
  degradedAfter(200, 1);
  expect(degradedAfter(0, DEGRADED_AFTER_FAILED_READS - 1)).toBe(false);
  // One good reading starts the count again, so the two runs of failures around it do not add up.
  degradedAfter(200, 1);
  expect(degradedAfter(0, DEGRADED_AFTER_FAILED_READS - 1)).toBe(false);
  // This failure completes an unbroken run of DEGRADED_AFTER_FAILED_READS.
  expect(degradedAfter(0, 1)).toBe(true);
});
