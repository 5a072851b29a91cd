import { dom } from "../app/dom.ts";
import type { PageCapture } from "../app/state.ts";
import { navigateReviewImages } from "../capture/navigation.ts";
import { renderViewerMagnificationBadge } from "../preview/magnification-badge.ts";

export function registerPhotoViewerEvents() {
  dom.previousReviewImageButton.addEventListener("click", () => navigateReviewImages(-1));
  dom.nextReviewImageButton.addEventListener("click", () => navigateReviewImages(1));
}

/** Shows a photo in place of the live picture. */
export function loadPhotoViewer(
  source: string,
  capture: PageCapture | null,
  _options: { suppressMeasurementControls?: boolean } = {},
) {
  clearPhotoViewer();
  renderViewerMagnificationBadge(capture);
  dom.photoViewer.src = source;
  dom.photoViewer.classList.add("visible");
}

export function loadVideoViewer(source: string, capture: PageCapture) {
  clearPhotoViewer();
  renderViewerMagnificationBadge(capture);
  dom.videoViewer.src = source;
  dom.videoViewer.classList.add("visible");
}

export function clearPhotoViewer() {
  dom.photoViewer.classList.remove("visible");
  dom.photoViewer.removeAttribute("src");
  dom.videoViewer.pause();
  dom.videoViewer.classList.remove("visible");
  dom.videoViewer.removeAttribute("src");
  dom.videoViewer.load();
}
