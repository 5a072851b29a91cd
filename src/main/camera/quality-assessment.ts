import type { FrameRead } from "@quillon/framekit";
import type { CameraServiceDiagnostics } from "../../shared/contract/camera.ts";
import type { CameraEvents } from "./camera-events.ts";

interface Needs {
  readonly events: CameraEvents;
  readonly qualityAssessmentEnabled: boolean;
}

/** Judges live frames. There are no models to judge with yet, so it looks at none. */
export class QualityAssessment {
  readonly #camera: Needs;

  constructor(camera: Needs) {
    this.#camera = camera;
  }

  maybeRunQualityInference(_frame: FrameRead, _now: number): void {}

  /** Hides the indicator of the camera that has gone. */
  resetQualityState(): void {
    this.#camera.events.send("camera:quality", null);
  }

  diagnostics(): CameraServiceDiagnostics["quality"] {
    return {
      enabled: false,
      ready: false,
      reason: this.#camera.qualityAssessmentEnabled
        ? "Quality models are not installed"
        : "Disabled in settings",
      problemsModelPath: "",
      levelModelPath: "",
    };
  }
}
