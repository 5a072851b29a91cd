/*
 * Filters assessments on their way to the page by the selected camera, the context the page
 * reports and a minimum interval. Whenever the context rules the indicator out, null is sent
 * instead, which hides it.
 */
import type { QualityAssessment, QualityContext } from "../../shared/contract/index.ts";
import type { CameraEvents } from "../camera/camera-events.ts";
import type { OpenCamera } from "../camera/open-camera.ts";

const QUALITY_UI_MIN_UPDATE_INTERVAL_MS = 500;

interface Needs {
  readonly events: Pick<CameraEvents, "send">;
  readonly open: Pick<OpenCamera, "selectedCamera">;
}

/** Sends assessments to the page, but only while the page shows a live picture whose quality matters. */
export class QualityIndicator {
  readonly #needs: Needs;
  #qualityContextFingerSector = "";
  #qualityContextShowingCapturedImage = false;
  #qualityLastUiEmitAt = 0;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** The panoramic sector is never assessed. */
  shouldDisplayQualityIndicator(): boolean {
    return (
      this.#needs.open.selectedCamera !== null &&
      !this.#qualityContextShowingCapturedImage &&
      this.#qualityContextFingerSector.trim().toUpperCase() !== "ABCD"
    );
  }

  updateQualityContext({ fingerSector, showingCapturedImage }: Partial<QualityContext>): { applied: true } {
    // An update may be partial: a field that is absent or of the wrong type keeps its earlier
    // value.
    if (typeof fingerSector === "string") this.#qualityContextFingerSector = fingerSector;
    if (typeof showingCapturedImage === "boolean")
      this.#qualityContextShowingCapturedImage = showingCapturedImage;
    if (!this.shouldDisplayQualityIndicator()) this.hide();
    return { applied: true };
  }

  emitQualityIndicator(assessment: QualityAssessment, now: number): void {
    if (!this.shouldDisplayQualityIndicator()) {
      this.hide();
    } else if (now - this.#qualityLastUiEmitAt >= QUALITY_UI_MIN_UPDATE_INTERVAL_MS) {
      this.#qualityLastUiEmitAt = now;
      this.#needs.events.send("camera:quality", assessment);
    }
  }

  hide(): void {
    this.#needs.events.send("camera:quality", null);
  }

  reset(): void {
    // Forgets the last sending time, so the old interval does not hold back the next assessment.
    this.#qualityLastUiEmitAt = 0;
    this.hide();
  }
}
