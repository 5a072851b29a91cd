import {
  goToNextFinger,
  goToNextSector,
  goToPreviousFinger,
  goToPreviousSector,
  navigateReviewImages,
} from "../capture/navigation.ts";
import { doCapture } from "../capture/photo.ts";
import { toggleVideoRecording } from "../capture/recording.ts";
import { removeSelectedCapture } from "../capture/removal.ts";
import { currentReviewImageKey } from "../capture/review-order.ts";
import { cloudNavigate } from "../cloud/web-view.ts";
import { activeUiMode, photoViewerState, state } from "../core/state.ts";
import {
  hasBlockingDialogOpen,
  isInside,
  isInsideControl,
  isTextEntryTarget,
  safeString,
} from "../core/utilities.ts";
import { showHelpDialog } from "../dialogs/help.ts";
import { runGScopeUiAction, selectedCameraIsGScope } from "../microscopes/gscope.ts";
import {
  consumeHandsFreeShortcutRecording,
  type HandsFreeAction,
  shortcutFromKeyboardEvent,
} from "../settings/hands-free.ts";
import { showSettingsDialog } from "../settings/settings-dialog.ts";

/** Elements that handle the arrow keys themselves. */
const OWNS_ARROWS = "input, select, textarea, video, [contenteditable='true'], [role='tab']";

const isKey = (event: KeyboardEvent, ...names: string[]) =>
  names.includes(event.key) || names.includes(event.code);

const isSpace = (event: KeyboardEvent) => event.code === "Space" || event.key === " ";

function configuredHandsFreeAction(shortcut: string): HandsFreeAction | null {
  if (!shortcut) return null;
  const bindings = Object.entries(state.settings.handsFreeShortcuts ?? {});
  return (bindings.find(([, bound]) => bound === shortcut)?.[0] as HandsFreeAction) ?? null;
}

const HANDS_FREE_ACTIONS: Readonly<Record<HandsFreeAction, () => unknown>> = {
  capture: () => doCapture(),
  removeSelected: () => removeSelectedCapture(),
  recordVideo: () => state.videoRecording.available && toggleVideoRecording(),
  previousSector: goToPreviousSector,
  nextSector: goToNextSector,
  previousFinger: goToPreviousFinger,
  nextFinger: goToNextFinger,
  gscopeAutoFocus: () =>
    selectedCameraIsGScope() && runGScopeUiAction(() => OrbelleDesktopAPI.triggerGScopeAutoFocus()),
  gscopeFocusUp: () =>
    selectedCameraIsGScope() &&
    runGScopeUiAction(() => OrbelleDesktopAPI.stepGScopeFocus({ direction: "far" })),
  gscopeFocusDown: () =>
    selectedCameraIsGScope() &&
    runGScopeUiAction(() => OrbelleDesktopAPI.stepGScopeFocus({ direction: "near" })),
};

async function runHandsFreeAction(action: HandsFreeAction) {
  // The settings file may name an action that this version does not know.
  await HANDS_FREE_ACTIONS[action]?.();
}

const POSITION_KEYS: Readonly<Record<string, () => void>> = {
  F2: goToPreviousSector,
  F3: goToNextSector,
  F5: goToPreviousFinger,
  F6: goToNextFinger,
};

/**
 * A held Enter key acts once. Its repeats would press each control that receives the focus next: after the ID of a new
 * patient, they would create further patients, and the photos would go to the last one.
 */
export function ignoreHeldEnter(event: KeyboardEvent) {
  if (event.key !== "Enter" || !event.repeat || event.target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/**
 * Handles keys on the capture screen, including those sent by foot pedals and hand switches. The first matching rule
 * wins. Key repeat only moves between positions and images.
 */
export async function handleCaptureShortcutKeyDown(event: KeyboardEvent) {
  if (event.defaultPrevented || consumeHandsFreeShortcutRecording(event)) return;
  const { ctrlKey, altKey, shiftKey, metaKey } = event;
  // Not `event.target`: a control that was used with the mouse is blurred during this key press (see focus.ts).
  const target = document.activeElement;

  if ((ctrlKey || metaKey) && shiftKey && isKey(event, "i", "I", "KeyI")) {
    event.preventDefault();
    void OrbelleDesktopAPI.openDevTools();
    return;
  }
  const modified = ctrlKey || altKey || shiftKey || metaKey;
  if (isKey(event, "F1") && !modified) {
    event.preventDefault();
    if (!hasBlockingDialogOpen()) showHelpDialog();
    return;
  }
  if (isTextEntryTarget(target)) return;
  if (activeUiMode !== "capture" || hasBlockingDialogOpen()) return;
  // Space activates a focused control instead of taking a photo.
  if (isSpace(event) && isInsideControl(target)) return;

  // The key combination that the Dino-Lite foot pedal sends.
  if (ctrlKey && altKey && !shiftKey && !metaKey && event.code === "KeyC") {
    event.preventDefault();
    if (!event.repeat) await doCapture();
    return;
  }
  const action = configuredHandsFreeAction(shortcutFromKeyboardEvent(event));
  if (action) {
    event.preventDefault();
    if (!event.repeat) await runHandsFreeAction(action);
    return;
  }
  if (modified) return;

  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key] as -1 | 1 | undefined;
  if (step && currentReviewImageKey() && !isInside(target, OWNS_ARROWS)) {
    event.preventDefault();
    navigateReviewImages(step);
    return;
  }
  const move = POSITION_KEYS[event.key] ?? POSITION_KEYS[event.code];
  if (move) {
    event.preventDefault();
    move();
    return;
  }
  // Space pans while measurements are edited.
  if (isSpace(event) && photoViewerState.image && photoViewerState.measurementEditMode) {
    event.preventDefault();
    return;
  }
  if (isSpace(event) || isKey(event, "F4", "F10", "F11", "F12")) {
    event.preventDefault();
    // Each further photo from a held pedal would be filed under the next position.
    if (!event.repeat) await doCapture();
  }
}

/** Handles menu commands and navigation commands from the main process. */
export function handleAppCommand(command: unknown) {
  if (hasBlockingDialogOpen()) return;
  const name = safeString(command).toLowerCase();
  if (name === "open-settings") showSettingsDialog();
  else if (name === "open-help") showHelpDialog();
  else if (name === "browser-backward" && activeUiMode === "cloud") void cloudNavigate("back");
  else if (name === "browser-forward" && activeUiMode === "cloud") void cloudNavigate("forward");
}
