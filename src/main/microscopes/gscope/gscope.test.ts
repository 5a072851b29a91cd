/*
 * Drives a GScope against fake SDK calls and checks the frame width, warnings and control state
 * that come out. `bind` builds the fakes, applies a test's readings and replaced calls, and binds
 * the device. The tests then change `readings` or `calls` in place and read again, which works
 * because each read takes a new sample. Besides the scale they cover how long a manual focus
 * position counts, how failed actions are reported and which firmware gives a warning.
 */
import type { VendorCalls } from "@quillon/framekit";
import { expect, test, vi } from "vitest";
import { DEVICE } from "../../../../test/fake-camera.ts";
import { fakeVendorSdks, statusWord } from "../../../../test/vendor-sdks.ts";
import { GScope } from "./gscope.ts";

const FULL_HD = { width: 1920, height: 1080 };
const NOT_CAPILLARY = "gScopeNotCapillaryMode";
const NO_LENS = "gscopeLensInfoUnavailableWarning";
type Readings = Partial<ReturnType<typeof fakeVendorSdks>["readings"]>;

async function bind(given: Readings = {}, changes: VendorCalls = {}) {
  const { readings, calls } = fakeVendorSdks(DEVICE.deviceId);
  Object.assign(readings, given);
  // The replaced calls go into the same object that GScope keeps, so a test can also swap a call
  // after binding. An explicit undefined removes a call from the fake SDK.
  const scope = new GScope(Object.assign(calls, changes));
  await scope.sdk.refresh();
  const warning = await scope.bind(DEVICE);
  return { scope, readings, calls, warning, read: () => scope.readGScopeMagnification(DEVICE, FULL_HD)! };
}

const lens = (lensDriver: number, lensGroup: number, ok = true) => ({
  lensInfo: { ok, lensDriver, lensGroup },
});
/**
 * Mode 10 is capillary mode, where the width comes from `pixelInfo` and not from the ruler tables.
 */
const pixels = (width: number, height: number, ok = true) => ({
  status: statusWord(10, 200),
  pixelInfo: { ok, micronsPerPixel: 1.2, width, height },
});

// Focus 125 is itself a bin, while 100 lies halfway between the bins 105 and 95. The expected
// 2.5716 mm is a ruler value of 10.715, divided by 8 and multiplied by 1920 / 1000. Focus 126 is
// one step past the range that still has a scale at 250x.
test.each<[string, Readings, number | null, string | null]>([
  ["250x", { status: statusWord(1, 125) }, 2.4408, NOT_CAPILLARY],
  ["250x between two bins", { status: statusWord(1, 100) }, 2.5716, NOT_CAPILLARY],
  ["180x", { status: statusWord(2, 130) }, 3.0996, NOT_CAPILLARY],
  ["100x", { status: statusWord(4, 100) }, 6.3024, NOT_CAPILLARY],
  ["40x", { status: statusWord(0, 100) }, 23.5404, NOT_CAPILLARY],
  ["a legacy lens", lens(0x03, 1), 2.784, NOT_CAPILLARY],
  ["out of distance", { status: statusWord(1, 126) }, null, "gscopeCalibrationOutOfDistanceWarning"],
  ["digital zoom", { status: statusWord(1, 125, 15) }, null, NOT_CAPILLARY],
  ["an undocumented zoom", { status: statusWord(10, 125, 2) }, null, null],
  ["an invalid lens group", lens(0x20, 99), null, NOT_CAPILLARY],
  ["a lens without table data", lens(0x20, 5), null, NO_LENS],
  ["unreadable lens data", lens(0x20, 1, false), null, NO_LENS],
  ["temperature mode", { status: statusWord(5, 125) }, null, NOT_CAPILLARY],
  ["a failed status read", { status: -1 }, null, null],
  ["capillary mode", pixels(1920, 1080), 2.304, null],
  ["a pixel size for another frame size", pixels(1280, 1080), null, null],
  ["an unreadable pixel size", pixels(1920, 1080, false), null, null],
])("the frame width with %s", async (_name, readings, width, warningKey) => {
  const { scope, read } = await bind(readings);
  expect(read()).toMatchObject({
    wholeWidthMillimeters: width && expect.closeTo(width, 6),
    automaticCalibration: width !== null,
    warningKey,
  });
  // The control state takes its own sample and must agree with the magnification on whether there
  // is a scale.
  expect(scope.readGScopeControlState(FULL_HD).automaticCalibrationAvailable).toBe(width !== null);
});

test("after a manual focus write the read-back counts, until the status word's focus moves", async () => {
  // The status word and the read-back start with different values, so each expected focus shows
  // which source was used.
  const { scope, readings, read } = await bind({ status: statusWord(1, 60), readBack: 100 });
  const focus = () => scope.readGScopeControlState().focusPosition;
  expect(focus()).toBe(60);
  expect((await scope.setGScopeFocusPosition(110)).state.focusPosition).toBe(110);
  expect(read().wholeWidthMillimeters).toBeCloseTo(1.31125 * 1.92);
  // The result of the write has noted 60 as the status word's focus. The move to 72 ends the
  // read-back's turn.
  readings.status = statusWord(1, 72);
  expect(focus()).toBe(72);

  await scope.setGScopeFocusPosition(120);
  await scope.triggerGScopeAutoFocus();
  // The status word still says 72, the value noted after the second write, so the read-back of 120
  // goes on counting even after the autofocus.
  expect(focus()).toBe(120);
  readings.readBack = -1;
  // With the read-back failing, the focus is unknown; falling back to 72 would give a scale for
  // the wrong position.
  expect([focus(), read().wholeWidthMillimeters]).toEqual([null, null]);
  readings.status = statusWord(1, 80);
  expect(focus()).toBe(80);
});

test("a manual focus position still counts when the microscope is opened again, but for no other one", async () => {
  const { scope } = await bind({ status: statusWord(1, 60) });
  const focus = () => scope.readGScopeControlState().focusPosition;
  await scope.setGScopeFocusPosition(110);
  // Read-back periods are kept per `connectionId`, so the other connection has none and shows the
  // status word's 60.
  await scope.bind({ ...DEVICE, connectionId: "other" });
  expect(focus()).toBe(60);
  await scope.bind(DEVICE);
  expect(focus()).toBe(110);
});

test("a status read that fails at a manual focus write does not bring the old focus back", async () => {
  const { scope, readings } = await bind({ status: -1 });
  await scope.setGScopeFocusPosition(110);
  // The first readable status after the write becomes the reference. Taking 60 for a change would
  // end the period and show the old focus.
  readings.status = statusWord(1, 60);
  expect(scope.readGScopeControlState().focusPosition).toBe(110);
});

test.each([
  [1280, 720, expect.closeTo(1.6272, 6)],
  [640, 360, null],
])("the ruler tables at %i x %i", async (width, height, expected) => {
  const { scope } = await bind();
  const size = { width, height };
  expect(scope.readGScopeMagnification(DEVICE, size)?.wholeWidthMillimeters).toEqual(expected);
  expect(scope.readGScopeControlState(size).automaticCalibrationAvailable).toBe(expected !== null);
});

test("a combined sample replaces the separate getters, and a failed one gives no scale", async () => {
  const gscopeGetScopeStatus = vi.fn();
  const { scope, readings, calls, read } = await bind({}, { gscopeGetScopeStatus });
  const pixelInfo = { ...readings.pixelInfo, fromFocusCache: true };
  calls.gscopeGetTelemetry = () => ({ status: statusWord(10, 125), focusPosition: 137, pixelInfo });
  // The sample's own focus of 137 wins over the 125 in its status word.
  expect(scope.readGScopeControlState(FULL_HD)).toMatchObject({
    focusPosition: 137,
    calibrationFromFocusCache: true,
    pixelSizeMicrons: 1.2,
  });
  calls.gscopeGetTelemetry = () => {
    throw new Error("SDK failure");
  };
  // After a failed combined call there is no fallback to the separate getters.
  expect(read().wholeWidthMillimeters).toBeNull();
  expect(gscopeGetScopeStatus).not.toHaveBeenCalled();
});

/**
 * A device that answers false has refused the action, which is reported differently from a call
 * that rejects.
 */
const refuse = async () => false;

// The cases fail at different stages: an invalid position before any call, a missing connection or
// function before sending, and a refusal or an error after it.
test.each<[string, VendorCalls, (scope: GScope) => ReturnType<GScope["stepGScopeFocus"]>]>([
  ["gscopeFocusPositionInvalid", {}, (scope) => scope.setGScopeFocusPosition(256)],
  [
    "gscopeFocusPositionRejected",
    { gscopeSetFocusPositionAsync: refuse },
    (scope) => scope.setGScopeFocusPosition(9),
  ],
  ["gscopeFocusFarRejected", { gscopeStepFocusAsync: refuse }, (scope) => scope.stepGScopeFocus("far")],
  [
    "gscopeAutofocusUnavailable",
    { gscopeTriggerAutoFocusAsync: undefined },
    (scope) => scope.triggerGScopeAutoFocus(),
  ],
  [
    "gscopeControlRejected",
    { gscopeSetLedStateAsync: () => Promise.reject(new Error("I/O")) },
    (scope) => scope.setGScopeLedState(false),
  ],
  [
    "gscopeNoControlConnection",
    { gscopeSelectDeviceAsync: refuse },
    (scope) => scope.triggerGScopeAutoFocus(),
  ],
])("an action fails with %s", async (reasonKey, changes, action) => {
  const { scope } = await bind({}, changes);
  expect(await action(scope)).toMatchObject({ ok: false, reasonKey });
});

// The parts compare as numbers: 1.10.0 is newer than 1.4.6, though it would sort before it as
// text. Outdated firmware still leaves the device available.
test.each([
  [[1, 4, 5], "gScopeFirmwareUpdateRequired"],
  [[1, 4, 6], null],
  [[1, 10, 0], null],
])("firmware %j binds with the warning %s", async (firmware, expected) => {
  const { scope, warning } = await bind({ firmware });
  expect([warning, scope.readGScopeControlState().available]).toEqual([expected, true]);
});
