/*
 * Binds one Smart G-Scope through its SDK, reads its state and sends it focus and illuminator
 * actions. `bind` comes first: it selects the device and stores what it supports, and without a
 * selected device reads give an empty state and actions fail. Each state read takes a new sample,
 * corrects its focus if a manual write is still in force, and hands it to `opticalState`. Actions
 * share `#run`, which checks support, sends the command with a time limit and answers with a state
 * read afterwards.
 */
import type { GScopeCalls, GScopeTelemetry } from "@quillon/framekit";
import type {
  GScopeControlResult,
  GScopeControlState,
  VendorMagnification,
} from "../../../shared/contract/calibration.ts";
import type { CameraDescriptor, FrameSize } from "../../../shared/contract/camera.ts";
import { normalizeFocusPosition } from "../../../shared/measurement/gscope-optics.ts";
import { compareSemver, parseSemver, type Version } from "../../foundation/utils.ts";
import { callSdk, isPositive, readSdk } from "../sdk-calls.ts";
import { VendorSdk } from "../vendor-sdk.ts";
import { reasonOf, type VendorTextKey } from "../vendor-texts.ts";
import { decodeScopeStatus, gscopeMagnification, opticalState } from "./gscope-scale.ts";

const MINIMUM_FIRMWARE: Version = { major: 1, minor: 4, patch: 6 };
/** Autofocus moves the lens through its whole range. */
const ACTION_TIMEOUT_MS = 15_000;

const BIND_WARNINGS = {
  unavailable: "gScopeWarningUnavailable",
  ambiguous: "gScopeWarningAmbiguous",
  refused: "gScopeWarningSelectionFailed",
} as const;

type DeviceInfo = Pick<
  GScopeControlState,
  "focusSupported" | "ledSupported" | "firmware" | "protocol" | "hardware"
>;

const NO_DEVICE: DeviceInfo = {
  focusSupported: false,
  ledSupported: false,
  firmware: null,
  protocol: null,
  hardware: null,
};

/**
 * `needs` names the capability that must be present before `send` is called. `send` gives
 * undefined when the SDK lacks the function. `onAccepted` runs only after the device has answered
 * true.
 */
interface Action {
  needs: "focusSupported" | "ledSupported";
  unsupported: VendorTextKey;
  rejected: VendorTextKey;
  send(): Promise<boolean> | undefined;
  onAccepted?(): void;
}

/** A Smart G-Scope: its control state, its scale, and the focus and illuminator actions. */
export class GScope {
  readonly sdk: VendorSdk;
  #info = NO_DEVICE;
  /** The `connectionId` of the latest microscope. */
  #connection: string | undefined;
  /**
   * The status word does not follow a manual focus write, so the UVC read-back is the true position until the
   * status word's focus changes, also after another resolution or camera was selected. `statusFocus` is its first
   * readable value after the write.
   */
  readonly #readBackPeriods = new Map<string | undefined, { statusFocus?: number }>();
  readonly #native: GScopeCalls;

  constructor(native: GScopeCalls) {
    this.sdk = new VendorSdk(native, "gscope");
    this.#native = native;
  }

  /** Returns a warning, or null. Outdated firmware gives a warning although the device is bound. */
  async bind(camera: CameraDescriptor): Promise<VendorTextKey | null> {
    // Set before the first await and also when the binding fails, so from here on samples look up
    // the read-back period of this camera.
    this.#connection = camera.connectionId;
    const failure = await this.sdk.bind(camera);
    if (failure) return BIND_WARNINGS[failure];
    // Read once per binding. After a failed binding the old values stay here, which is why reads
    // and actions check `selectedIndex` before they use them.
    this.#info = this.#readDeviceInfo();
    const firmware = parseSemver(this.#info.firmware);
    // A version that cannot be parsed gives no warning here; missing firmware data shows up as the
    // limitation in the control state.
    return firmware && compareSemver(firmware, MINIMUM_FIRMWARE) < 0 ? "gScopeFirmwareUpdateRequired" : null;
  }

  /** Takes exactly one sample. A failed sample is never replaced by an earlier one. */
  readGScopeControlState(size: FrameSize | null = null): GScopeControlState {
    // Without a selected device nothing is sampled: `opticalState` gets an empty sample and its
    // readings come out as null.
    const available = this.sdk.selectedIndex !== null;
    const info = available ? this.#info : NO_DEVICE;
    return {
      available,
      ...info,
      ledEnabled: available && isPositive(readSdk(() => this.#native.gscopeGetLedState?.())),
      ...opticalState(available ? this.#sample(size) : {}, size),
      ...reasonOf(available ? limitationOf(info) : "gscopeNoControlConnection"),
    };
  }

  readGScopeMagnification(
    camera: CameraDescriptor,
    size: FrameSize | null,
    state?: GScopeControlState,
  ): VendorMagnification | null {
    // Another camera must not get the scale of the microscope that is bound.
    if (!this.sdk.isBoundTo(camera)) return null;
    // A caller that already has a state passes it in, which saves a second sample and keeps both
    // results consistent.
    return gscopeMagnification(camera.deviceName, size, state ?? this.readGScopeControlState(size));
  }

  /**
   * Starts no read-back period. One that is running goes on until the status word's focus changes.
   */
  triggerGScopeAutoFocus(): Promise<GScopeControlResult> {
    return this.#run({
      needs: "focusSupported",
      unsupported: "gscopeAutofocusUnavailable",
      rejected: "gscopeAutofocusRejected",
      send: () => this.#native.gscopeTriggerAutoFocusAsync?.(),
    });
  }

  async setGScopeFocusPosition(requested: unknown): Promise<GScopeControlResult> {
    const position = normalizeFocusPosition(requested);
    if (position === null) return this.#result("gscopeFocusPositionInvalid");
    // Taken before the write, because another camera may be bound while the device is still
    // answering. The period then still belongs to the microscope that was moved.
    const connection = this.#connection;
    return this.#run({
      needs: "focusSupported",
      unsupported: "gscopeFocusControlUnavailable",
      rejected: "gscopeFocusPositionRejected",
      send: () => this.#native.gscopeSetFocusPositionAsync?.(position),
      onAccepted: () => {
        // The empty object also replaces a running period, so the reference focus is learned anew
        // from the next readable status word.
        this.#readBackPeriods.set(connection, {});
      },
    });
  }

  stepGScopeFocus(direction: "near" | "far"): Promise<GScopeControlResult> {
    return this.#run({
      needs: "focusSupported",
      unsupported: "gscopeFocusControlUnavailable",
      rejected: direction === "near" ? "gscopeFocusNearRejected" : "gscopeFocusFarRejected",
      send: () => this.#native.gscopeStepFocusAsync?.(direction),
    });
  }

  setGScopeLedState(enabled: boolean): Promise<GScopeControlResult> {
    return this.#run({
      needs: "ledSupported",
      unsupported: "gscopeIlluminatorUnavailable",
      rejected: "gscopeIlluminatorRejected",
      send: () => this.#native.gscopeSetLedStateAsync?.(enabled),
    });
  }

  async #run(action: Action): Promise<GScopeControlResult> {
    if (this.sdk.selectedIndex === null) return this.#result("gscopeNoControlConnection");
    if (!this.#info[action.needs]) return this.#result(action.unsupported);
    // True means accepted and false refused. Undefined covers an error, a timeout and a function
    // that the SDK lacks.
    const accepted = await callSdk("Smart G-Scope control", action.send, ACTION_TIMEOUT_MS);
    if (accepted !== true)
      return this.#result(accepted === false ? action.rejected : "gscopeControlRejected");
    // Must run before the result is built, because that takes a sample. Otherwise a write of 110
    // would be answered with the status word's old focus.
    action.onAccepted?.();
    return this.#result(null);
  }

  /**
   * The state is read without a frame size, so its scale has not been checked against one.
   */
  #result(failure: VendorTextKey | null): GScopeControlResult {
    return { ok: failure === null, ...reasonOf(failure), state: this.readGScopeControlState() };
  }

  #sample(size: FrameSize | null): Partial<GScopeTelemetry> {
    const sample = this.#readTelemetry(size);
    const status = decodeScopeStatus(sample.status);
    const period = this.#readBackPeriods.get(this.#connection);
    // A failed status read neither sets the reference nor ends the period. The first readable
    // focus, say 60, is noted, and a later 72 deletes the period.
    if (status && period) {
      period.statusFocus ??= status.focus;
      if (period.statusFocus !== status.focus) this.#readBackPeriods.delete(this.#connection);
    }
    // Asked again because the period may just have ended. A focus that the combined sample brings
    // is kept. Otherwise the read-back is used, with -1 for a failure, since undefined would make
    // `opticalState` fall back to the status word.
    if (!this.#readBackPeriods.has(this.#connection) || typeof sample.focusPosition === "number")
      return sample;
    // A failed read-back leaves the focus unknown: the stale value would give a wrong scale.
    return { ...sample, focusPosition: readSdk(() => this.#native.gscopeGetFocusPosition?.()) ?? -1 };
  }

  #readTelemetry(size: FrameSize | null): Partial<GScopeTelemetry> {
    const native = this.#native;
    // If the SDK has the combined call, its failure gives an empty sample and the separate getters
    // are not tried.
    if (native.gscopeGetTelemetry)
      return readSdk(() => native.gscopeGetTelemetry!(size?.width, size?.height)) ?? {};
    // Each getter is guarded by itself, so one that fails or does not exist leaves the other
    // values usable.
    return {
      status: readSdk(() => native.gscopeGetScopeStatus?.()),
      pixelInfo: readSdk(() => native.gscopeGetPixelSizeInfo?.()),
      lensInfo: readSdk(() => native.gscopeGetLensGroupInfo?.()),
    };
  }

  #readDeviceInfo(): DeviceInfo {
    const native = this.#native;
    const capabilities = readSdk(() => native.gscopeCapabilities?.());
    const version = readSdk(() => native.gscopeVersionInfo?.());
    const protocol = readSdk(() => native.gscopeProtocolVersionInfo?.());
    // A capability counts only if the SDK also has the functions behind it. The step function is
    // not among them, so without it a step ends as `gscopeControlRejected`.
    return {
      focusSupported: Boolean(
        capabilities?.focus && native.gscopeSetFocusPositionAsync && native.gscopeTriggerAutoFocusAsync,
      ),
      ledSupported: Boolean(capabilities?.led && native.gscopeSetLedStateAsync && native.gscopeGetLedState),
      firmware: dotted(
        version?.softwareMajorVersion,
        version?.softwareMinorVersion,
        version?.softwarePatchVersion,
      ),
      protocol: dotted(protocol?.majorVersion, protocol?.minorVersion, protocol?.patchVersion),
      hardware: dotted(version?.hardwareMajorVersion, version?.hardwareMinorVersion),
    };
  }
}

function dotted(...numbers: (number | undefined)[]): string | null {
  // One missing part makes the whole version null instead of a text with a hole in it. A part of 0
  // is valid, as in 1.10.0.
  return numbers.every(Number.isInteger) ? numbers.join(".") : null;
}

function limitationOf({ focusSupported, ledSupported, firmware }: DeviceInfo): VendorTextKey | null {
  // Having no controls at all outranks unreadable firmware data, because one reason is reported at
  // a time.
  if (!focusSupported && !ledSupported) return "gscopeNativeControlsUnavailable";
  return firmware ? null : "gscopeFirmwareInfoUnavailable";
}
