/*
 * Keeps one SDK wrapper per device family and routes the selected camera to the one that matches
 * its type. A camera scan hands the connected ids to the wrappers, a refresh lists their devices,
 * and a bind then matches the camera against both. Refresh, bind and dispose share one promise
 * queue, while polling and diagnostics read the current state at once, even during a bind.
 */
import type { VendorCalls } from "@quillon/framekit";
import type { CameraDescriptor } from "../../shared/contract/camera.ts";
import type { VendorBindingResult, VendorControls } from "../camera/collaborators.ts";
import { classifyCamera } from "./classify-camera.ts";
import { DinoLite, type DinoLiteLibraries } from "./dino-lite/dino-lite.ts";
import { GScope } from "./gscope/gscope.ts";
import { VendorSdk } from "./vendor-sdk.ts";
import { type VendorTextKey, warningOf } from "./vendor-texts.ts";

const CAPILLAROSCOPE_WARNINGS = {
  unavailable: "capillaroscopeWarningUnavailable",
  ambiguous: "capillaroscopeWarningAmbiguous",
  refused: "capillaroscopeWarningSelectionFailed",
} as const;

/**
 * Binds the selected USB camera to its maker's SDK. At most one device is bound. Video never passes through here,
 * and no SDK failure is thrown: it becomes a warning, a refusal or a missing reading.
 */
export class VendorIntegrations implements VendorControls {
  readonly dinoLite: DinoLite;
  readonly gscope: GScope;
  /** Used for the capture button only. */
  readonly #capillaroscope: VendorSdk;
  readonly #sdks: readonly VendorSdk[];
  /**
   * The ids of the first scan, undefined until then. Later scans do not change it, even if the
   * first one was empty.
   */
  #deviceIdsAtStart: ReadonlySet<string> | undefined;
  /**
   * The tail of the queue. It never rejects, so a failed operation does not block those after it.
   */
  #lifecycle: Promise<unknown> = Promise.resolve();
  /**
   * Counts waiting binds as well as the running one, so bindInProgress stays true until the last
   * has settled.
   */
  #pendingBinds = 0;

  constructor(native: VendorCalls, libraries: DinoLiteLibraries = {}) {
    this.dinoLite = new DinoLite(native, libraries);
    this.gscope = new GScope(native);
    this.#capillaroscope = new VendorSdk(native, "capillaroscope");
    this.#sdks = [this.dinoLite.sdk, this.gscope.sdk, this.#capillaroscope];
  }

  get bindInProgress(): boolean {
    return this.#pendingBinds > 0;
  }

  classifyCamera = classifyCamera;

  recordGenericCameraScan(cameras: readonly CameraDescriptor[]): void {
    const ids = new Set(cameras.map(({ deviceId }) => deviceId));
    this.#deviceIdsAtStart ??= ids;
    for (const sdk of this.#sdks) sdk.recordCameraIds(ids);
  }

  refreshNativeDeviceCaches(): Promise<void> {
    return this.#enqueue(async () => {
      await Promise.all([this.dinoLite.refresh(), this.gscope.sdk.refresh(), this.#capillaroscope.refresh()]);
    });
  }

  /** The Dino-Lite backends accept commands only while the camera streams. */
  shouldBindAfterCameraStart(camera: CameraDescriptor): boolean {
    return camera.type === "DINO_LITE";
  }

  bindToSelectedCamera(camera: CameraDescriptor): Promise<VendorBindingResult> {
    // Raised before queueing, so bindInProgress is true as soon as the call returns.
    this.#pendingBinds += 1;
    return this.#enqueue(async () => {
      // Every family is released first, so switching from a Dino-Lite to a G-Scope cannot leave
      // two bindings, and a failed bind leaves none.
      for (const sdk of this.#sdks) sdk.unbind();
      const warning = await this.#bind(camera);
      // Success is read from the bindings and not from the absence of a warning. A generic camera
      // has nothing to bind and is ok as it is.
      const ok = camera.type === "GENERIC" || this.#sdks.some((sdk) => sdk.isBoundTo(camera));
      return { ok, ...warningOf(warning) };
    }).finally(() => {
      this.#pendingBinds -= 1;
    });
  }

  pollHardwareCapture(camera: CameraDescriptor): boolean {
    // A family's sdk answers false for a camera it is not bound to, so asking them in turn yields
    // the bound device's press.
    return [this.dinoLite, this.gscope.sdk, this.#capillaroscope].some((family) => family.pollButton(camera));
  }

  diagnosticsState() {
    const describe = ({ initialized, deviceCount, selectedIndex }: VendorSdk) => ({
      initialized,
      deviceCount,
      selectedIndex,
    });
    return {
      dinoLite: { ...describe(this.dinoLite.sdk), backend: this.dinoLite.backend },
      gscope: describe(this.gscope.sdk),
      capillaroscope: describe(this.#capillaroscope),
    };
  }

  dispose(): Promise<void> {
    return this.#enqueue(async () => {
      await Promise.all(this.#sdks.map((sdk) => sdk.dispose()));
    });
  }

  async #bind(camera: CameraDescriptor): Promise<VendorTextKey | null> {
    switch (camera.type) {
      case "DINO_LITE":
        // True if the camera appeared after the first scan. Before any scan the lookup gives
        // undefined, and comparing with false keeps that from counting as plugged in later.
        return this.dinoLite.bind(camera, this.#deviceIdsAtStart?.has(camera.deviceId) === false);
      case "GSCOPE":
        return this.gscope.bind(camera);
      case "CAPILLAROSCOPE": {
        const failure = await this.#capillaroscope.bind(camera);
        // A null failure means success and passes through as null.
        return failure && CAPILLAROSCOPE_WARNINGS[failure];
      }
      case "GENERIC":
        return null;
    }
  }

  /** Refresh, bind and dispose run one at a time, in call order. */
  #enqueue<T>(operation: () => Promise<T>): Promise<T> {
    const result = this.#lifecycle.then(operation);
    // The caller still receives the rejection through result; only the queue's copy swallows it.
    this.#lifecycle = result.catch(() => {});
    return result;
  }
}
