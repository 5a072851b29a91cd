/** What a microscope reports about its own scale. */
export interface VendorMagnification {
  sourceName: string;
  magnification: number | null;
  /** Width of the whole frame in millimetres; null without a physical scale. */
  wholeWidthMillimeters: number | null;
  /** The magnification comes from the device. */
  automatic?: boolean;
  automaticCalibration?: boolean;
  /** The Smart G-Scope's mode byte. */
  mode?: number | null;
  warning: string | null;
  warningKey?: string | null;
  warningParams?: Record<string, string>;
}

/** The scale in force: the device's reading combined with the user's calibration choice. */
export interface EffectiveMagnification extends VendorMagnification {
  calibrationSource: "automatic" | "manual";
}

export interface MagnificationPayload extends EffectiveMagnification {
  cameraKey: string;
  sessionId: number;
}

export interface CalibrationOption {
  id: string;
  sourceName: string;
  magnification: number;
  width: number;
  height: number;
  wholeWidthMillimeters: number | null;
  label: string;
  readOnly: boolean;
  distanceMillimeters: number;
  x1: number;
  y1: number;
  x2: number;
  y2: number;
  imagePath: string | null;
  focusPosition: number | null;
}

export interface CalibrationList {
  options: CalibrationOption[];
  recommendedId: string | null;
  /** null: automatic; "__NONE__": no calibration; else an option's id. */
  selectedId: string | null;
  activeId: string | null;
  automaticCalibrationAvailable: boolean;
}

/** Without the saved profile among the options, the profile does not fit the current resolution. */
export interface SavedCalibration extends CalibrationList {
  savedId: string;
}

export interface CalibrationFrameResult {
  ok: boolean;
  path: string;
  width: number;
  height: number;
  focusPosition?: number | null;
  message?: string;
  messageKey?: string;
}

export interface CalibrationSaveRequest {
  imagePath: string;
  sourceName: string;
  magnification: number;
  distanceMillimeters: number;
  width: number;
  height: number;
  x1: number;
  y1: number;
  x2: number;
  y2: number;
  focusPosition: number | null;
}

export interface PickedCalibrationImage {
  path: string | null;
  /** All from the EXIF data of a photo that this program took. */
  focusPosition?: number | null;
  magnification?: number | null;
  digitalZoomStatus?: number | null;
}

export interface MicrotouchResult extends Partial<ControlReason> {
  supported: boolean;
  enabled: boolean;
}

export interface LedToggleResult extends Partial<ControlReason> {
  supported: boolean;
  toggled: boolean;
  ledOn: boolean | null;
}

export interface LedCapabilities extends Partial<ControlReason> {
  supported: boolean;
  controllableLedsCount: number;
  ledModes: number[];
}

/** Why a control is limited or failed: the English text, and the key under which the page translates it. */
export interface ControlReason {
  reason: string | null;
  reasonKey: string | null;
  reasonParams?: Record<string, string> | null;
}

/** One sample of the Smart G-Scope. A value that could not be read is null. */
export interface GScopeControlState extends ControlReason {
  available: boolean;
  focusSupported: boolean;
  ledSupported: boolean;
  ledEnabled: boolean;
  /** The scope-mode byte. */
  mode: number | null;
  modeName: string;
  magnification: number | null;
  lensDriver: number | null;
  lensGroup: number | null;
  firmware: string | null;
  protocol: string | null;
  hardware: string | null;
  /** The device's own code; 1 is no zoom. */
  digitalZoom: number | null;
  digitalZoomFactor: number | null;
  digitalZoomActive: boolean;
  /** From 1 to 255. */
  focusPosition: number | null;
  pixelSizeMicrons: number | null;
  /** The picture size for which the device gave its pixel size. */
  calibrationWidth: number | null;
  calibrationHeight: number | null;
  calibrationFromFocusCache: boolean;
  automaticCalibrationAvailable: boolean;
  automaticCalibrationOutOfDistance: boolean;
}

export interface GScopeControlResult extends ControlReason {
  ok: boolean;
  /** Read after the action. */
  state: GScopeControlState;
}
