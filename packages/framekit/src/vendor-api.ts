/**
 * The functions of the microscope makers' SDKs. Every function is optional and may throw. Synchronous getters
 * return a cached value and never wait for the device. Only simulated microscopes implement them.
 */

export interface VendorDevice {
  /** The SDK's own index. */
  index: number;
  uniqueId: string;
  name: string;
}

export interface DinoLiteBackendChoice {
  ok: boolean;
  supportsAmr: boolean;
  dnxLoadAttempted: boolean;
  /** "windows-libdinolite" or "windows-dnx". */
  backend: string;
  path: string;
  reason: string;
}

export interface DinoLiteCalls {
  dinoLiteInitAsync?(force: boolean): Promise<boolean>;
  dinoLiteDevicesAsync?(): Promise<VendorDevice[]>;
  dinoLiteSelectDeviceAsync?(index: number): Promise<boolean>;
  dinoLiteDisposeAsync?(): Promise<void>;
  /** The automatic magnification reading (AMR) of the selected device; 0 or less means no reading. */
  dinoLiteGetAmr?(): number;
  /** The horizontal field of view in millimetres. */
  dinoLiteGetFovx?(index: number, magnification: number, frameWidth: number): number;
  dinoLiteDebugState?(): { supportsMicrotouch: boolean; controllableLedsCount: number; ledModes: number[] };
  dinoLiteEnableMicrotouchAsync?(): Promise<boolean>;
  /** Incremented by every press of the MicroTouch button. */
  dinoLiteButtonPressCount?(): number;
  /** Switches to the next LED mode and resolves to it: 0 is off, a negative number a failure. */
  dinoLiteNextLedModeAsync?(): Promise<number>;

  /** Windows only. Loads the DNX component when libdinolite does not support the product. */
  dinoLiteSelectBackendForProductId?(productId: number, dnxPath: string): DinoLiteBackendChoice;
  // Blocking variants for the installation check on Windows.
  dinoLiteInit?(): boolean;
  dinoLiteDeviceCount?(): number;
  dinoLiteLastError?(): string;
  dinoLiteDispose?(): void;
}

export interface GScopePixelInfo {
  ok: boolean;
  micronsPerPixel: number;
  /** The image size for which the pixel size is valid. */
  width: number;
  height: number;
  fromFocusCache?: boolean;
}

export interface GScopeLensInfo {
  ok: boolean;
  lensDriver: number;
  /** 1-based. */
  lensGroup: number;
}

export interface GScopeTelemetry {
  /** Bits 24-31: digital zoom, 16-23: scope mode, 0-15: focus position. Negative when the read failed. */
  status: number;
  focusPosition?: number;
  pixelInfo?: GScopePixelInfo;
  lensInfo?: GScopeLensInfo;
}

export interface GScopeCalls {
  gscopeInitAsync?(force: boolean): Promise<boolean>;
  gscopeDevicesAsync?(): Promise<VendorDevice[]>;
  gscopeSelectDeviceAsync?(index: number): Promise<boolean>;
  gscopeDisposeAsync?(): Promise<void>;
  gscopeCapabilities?(): {
    apiVersion: number;
    focus: boolean;
    led: boolean;
    pixelSizeInfo: boolean;
    lensGroupInfo: boolean;
  };
  gscopeVersionInfo?(): {
    productId: number;
    hardwareMajorVersion: number;
    hardwareMinorVersion: number;
    softwareMajorVersion: number;
    softwareMinorVersion: number;
    softwarePatchVersion: number;
  };
  gscopeProtocolVersionInfo?(): { majorVersion: number; minorVersion: number; patchVersion: number };
  /** The values of the four getters below, from one sample. */
  gscopeGetTelemetry?(frameWidth?: number, frameHeight?: number): GScopeTelemetry;
  gscopeGetScopeStatus?(): number;
  /** Read back through the standard UVC focus control. */
  gscopeGetFocusPosition?(): number;
  gscopeGetPixelSizeInfo?(): GScopePixelInfo;
  gscopeGetLensGroupInfo?(): GScopeLensInfo;
  /** 0 is off, a negative number a failure. */
  gscopeGetLedState?(): number;
  gscopeSetFocusPositionAsync?(position: number): Promise<boolean>;
  gscopeStepFocusAsync?(direction: "near" | "far"): Promise<boolean>;
  gscopeTriggerAutoFocusAsync?(): Promise<boolean>;
  gscopeSetLedStateAsync?(enabled: boolean): Promise<boolean>;
  /** Incremented by every press of the hardware trigger. */
  gscopeButtonPressCount?(): number;
}

export interface CapillaroscopeCalls {
  capillaroscopeInitAsync?(force: boolean): Promise<boolean>;
  capillaroscopeDevicesAsync?(): Promise<VendorDevice[]>;
  capillaroscopeSelectDeviceAsync?(index: number): Promise<boolean>;
  capillaroscopeDisposeAsync?(): Promise<void>;
  /** Incremented by every press of the capture button. */
  capillaroscopeButtonPressCount?(): number;
}

export interface VendorCalls extends DinoLiteCalls, GScopeCalls, CapillaroscopeCalls {}
