export interface MagnificationPayload {
  cameraKey: string;
  sessionId: number;
  magnification: number;
  /** Width of the whole frame in millimetres; null without a physical scale. */
  wholeWidthMillimeters: number | null;
  automatic?: boolean;
  automaticCalibration?: boolean;
  calibrationSource: "automatic" | "manual";
  sourceName: string;
  /** The Smart G-Scope's mode byte. */
  mode?: number;
  warning: string | null;
  warningKey?: string | null;
  warningParams?: Record<string, string>;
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

export interface CalibrationFrameResult {
  ok: boolean;
  path: string;
  width: number;
  height: number;
  focusPosition?: number | null;
  message?: string;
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
  focusPosition: number | null;
}

export interface MicrotouchResult {
  supported: boolean;
  enabled: boolean;
  reason?: string;
}

export interface LedToggleResult {
  supported: boolean;
  toggled: boolean;
  ledOn: boolean | null;
  reason?: string;
}

export interface LedCapabilities {
  supported: boolean;
  controllableLedsCount: number;
  ledModes: number;
  reason?: string;
}

export interface GScopeControlResult {
  ok: boolean;
  reason?: string;
  reasonKey?: string;
  reasonParams?: Record<string, string>;
  state: unknown;
}
