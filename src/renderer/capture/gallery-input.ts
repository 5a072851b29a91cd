/*
 * Turns clicks and key presses in the gallery into opening, removing or retrying an item, and
 * applies the media filter. The listeners sit on the containers, so cards can be drawn again
 * without registering anything. An element's `data-key` leads back to its capture or remote image.
 */
import { dom } from "../core/dom.ts";
import type { MediaFilter } from "../core/state.ts";
import { remoteImagesForSelection } from "./captured-media.ts";
import { retryCaptureUpload } from "./direct-upload.ts";
import { removeSelectedCapture } from "./removal.ts";
import { captureReviewKey, currentReviewImageKey, remoteReviewKey } from "./review-order.ts";
import { getCapturesForSelection } from "./sectors.ts";
import { setCaptureMediaFilter } from "./selectors.ts";
import { backToLiveFromUi, showCaptureInViewer, showRemoteImageInViewer } from "./viewing.ts";

const closest = (target: EventTarget | null, selector: string) =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null;

/** The capture or remote image of a card or of one of its buttons. */
function itemOf({ dataset: { key } }: HTMLElement) {
  // Only items at the selected position are searched. A key that matches none gives null twice,
  // and `openCard` then does nothing.
  return {
    capture: getCapturesForSelection().find((capture) => captureReviewKey(capture) === key) ?? null,
    image: remoteImagesForSelection().find((image) => remoteReviewKey(image.imageId) === key) ?? null,
  };
}

/** Shows the card's item, or returns to the live picture if that item is already shown. */
function openCard(card: HTMLElement) {
  const { capture, image } = itemOf(card);
  if (card.dataset.key === currentReviewImageKey()) backToLiveFromUi();
  else if (capture) showCaptureInViewer(capture);
  else if (image) showRemoteImageInViewer(image);
}

export function registerGalleryEvents() {
  dom.capturesList.addEventListener("click", ({ target }) => {
    const card = closest(target, ".capture-card");
    if (card) openCard(card);
    // A button needs its own `data-key`, since the item is looked up from the button and not from
    // a card.
    const button = closest(target, "button");
    if (!button) return;
    const { capture, image } = itemOf(button);
    // Any button other than delete means Retry, which exists for captures but not for remote
    // images.
    if (button.matches(".capture-card-delete")) void removeSelectedCapture(capture, image);
    else if (capture) void retryCaptureUpload(capture);
  });
  dom.capturesList.addEventListener("keydown", (event) => {
    const card = event.target as HTMLElement;
    // Only keys pressed on the card itself count, so buttons keep their normal keyboard behaviour.
    if (!card.matches(".capture-card") || (event.code !== "Space" && event.key !== "Enter")) return;
    // Keeps Space from scrolling the page, and the next line keeps the key from listeners further
    // up.
    event.preventDefault();
    event.stopPropagation();
    openCard(card);
  });
  dom.captureMediaFilter.addEventListener("click", ({ target }) => {
    // A click between the filter buttons yields undefined and is ignored.
    const filter = closest(target, "button")?.dataset.captureMediaFilter;
    if (filter) setCaptureMediaFilter(filter as MediaFilter);
  });
}
