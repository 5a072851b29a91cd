/*
 * Takes the place of quality assessment for the camera code: frames are dropped, a reset clears
 * the indicator on the page, and diagnostics report the feature as off.
 */
import type { FrameRead } from "@quillon/framekit";
import type { CameraServiceDiagnostics } from "../../shared/contract/camera.ts";
import type { CameraEvents } from "../camera/camera-events.ts";
import type { CameraQuality } from "../camera/collaborators.ts";

interface Needs {
  readonly events: Pick<CameraEvents, "send">;
  readonly qualityAssessmentEnabled: boolean;
}

/** Assesses live frames. Not implemented yet: there are no models, so every frame is ignored. */
export class QualityAssessment implements CameraQuality {
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  maybeRunQualityInference(_frame: FrameRead, _now: number): void {}

  /**
   * A camera reset must also clear the indicator, or the page would keep showing the previous
   * state.
   */
  resetCameraState(): void {
    this.resetQualityState();
  }

  /** Hides the quality indicator. */
  resetQualityState(): void {
    this.#needs.events.send("camera:quality", null);
  }

  diagnostics(): CameraServiceDiagnostics["quality"] {
    // Both flags are false whatever the setting says; the setting only selects the reason.
    return {
      enabled: false,
      ready: false,
      reason: this.#needs.qualityAssessmentEnabled
        ? "Quality models are not installed"
        : "Disabled in settings",
      problemsModelPath: "",
      levelModelPath: "",
    };
  }

  async dispose(): Promise<void> {}
}
