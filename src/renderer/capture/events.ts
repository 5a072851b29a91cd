/*
 * Connects the capture page's controls to the functions that carry out their actions.
 * `registerCaptureEvents` is the entry point and also registers the options menus and the gallery.
 * Handlers start asynchronous actions without waiting for them, so a rejection is not caught here.
 * The listeners are new functions on every call, so registering twice would run each action twice
 * per click.
 */
import { dom } from "../core/dom.ts";
import { saveSettingsPatch } from "../core/settings.ts";
import { state } from "../core/state.ts";
import { registerGalleryEvents } from "./gallery-input.ts";
import { navigateReviewImages, returnToReview } from "./navigation.ts";
import {
  closeAcquisitionOptionsMenus,
  persistAcquisitionDelaySettings,
  toggleAcquisitionOptionsMenu,
  updateAcquisitionDurationInputMaximum,
} from "./options-menus.ts";
import { doCapture, takePhotoFromOptions } from "./photo.ts";
import { startLimitedVideoRecording, toggleVideoRecording } from "./recording.ts";
import { removeSelectedCapture } from "./removal.ts";
import {
  openCurrentSessionFolderFromUi,
  openExistingSessionFromUi,
  startNewSessionFromUi,
} from "./session-actions.ts";
import { backToLiveFromUi } from "./viewing.ts";

/**
 * The box has already changed when this runs, so its new value is what gets saved. Afterwards it
 * is set from the settings in the state, whether or not saving succeeded.
 */
async function changeAutoAdvance() {
  const box = dom.autoAdvanceToggle;
  try {
    await saveSettingsPatch({ autoAdvancePhotos: box.checked });
  } finally {
    // Revert the switch if the save failed. The error reaches the unhandled-rejection handler.
    box.checked = state.settings.autoAdvancePhotos;
  }
}

function registerAcquisitionOptionsEvents() {
  dom.captureOptionsButton.addEventListener("click", () => toggleAcquisitionOptionsMenu("photo"));
  dom.videoRecordingOptionsButton.addEventListener("click", () => toggleAcquisitionOptionsMenu("video"));
  dom.takePhotoWithDelayButton.addEventListener("click", () => void takePhotoFromOptions());
  dom.startLimitedVideoButton.addEventListener("click", () => void startLimitedVideoRecording());
  // Enter in the duration field does the same as the start button; its default action, such as
  // submitting a form, is suppressed.
  dom.videoDurationLimitInput.addEventListener("keydown", (event) => {
    if (event.key !== "Enter") return;
    event.preventDefault();
    void startLimitedVideoRecording();
  });
  for (const select of [dom.captureDelaySelect, dom.videoRecordingDelaySelect])
    select.addEventListener("change", () => void persistAcquisitionDelaySettings());
  // The largest duration allowed depends on the chosen unit, so it is recalculated when the unit
  // changes.
  dom.videoDurationLimitUnit.addEventListener("change", () => updateAcquisitionDurationInputMaximum());
  // This listener is on the window and runs after the one on a menu's button. Without the `.split`
  // test, the click that opens a menu would close it again at once. Clicks inside an open menu
  // also leave it open.
  addEventListener("click", ({ target }) => {
    if (!(target instanceof Element && target.closest(".split"))) closeAcquisitionOptionsMenus();
  });
  addEventListener("keydown", ({ key }) => {
    if (key !== "Escape") return;
    // The button is looked up before the menus close, because hiding the focused element can move
    // the focus away. It must directly precede its menu in the page. If the focus is outside a
    // menu, nothing is found and Escape only closes the menus.
    const button = document.activeElement?.closest(".split > .menu")?.previousElementSibling;
    closeAcquisitionOptionsMenus();
    // Return the keyboard focus to the menu's button.
    if (button instanceof HTMLElement) button.focus();
  });
}

export function registerCaptureEvents() {
  dom.captureButton.addEventListener("click", () => void doCapture());
  dom.videoRecordingButton.addEventListener("click", () => void toggleVideoRecording());
  registerAcquisitionOptionsEvents();
  registerGalleryEvents();
  dom.previousReviewImageButton.addEventListener("click", () => navigateReviewImages(-1));
  dom.nextReviewImageButton.addEventListener("click", () => navigateReviewImages(1));
  // Unlike the gallery's delete button, this one passes no item, so the removal has to work from
  // the current selection.
  dom.removePhotoButton.addEventListener("click", () => {
    returnToReview();
    void removeSelectedCapture();
  });
  dom.backToLiveButton.addEventListener("click", () => {
    returnToReview();
    backToLiveFromUi();
  });
  dom.autoAdvanceToggle.addEventListener("change", () => void changeAutoAdvance());
  dom.openExistingSessionButton.addEventListener("click", () => void openExistingSessionFromUi());
  dom.openCurrentSessionFolderButton.addEventListener("click", () => void openCurrentSessionFolderFromUi());
  dom.closeSessionButton.addEventListener("click", () => void startNewSessionFromUi());
}
