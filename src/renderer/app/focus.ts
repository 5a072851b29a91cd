import { dom } from "../core/dom.ts";

/**
 * A focused control would receive the pedal's key (Space activates a button, a select takes every key), so controls
 * lose the focus after pointer use.
 */
function leaveControlsUsedByPointer() {
  let byPointer = false;
  const leave = (target: EventTarget | null, controls: string) => {
    if (byPointer) (target as Element).closest<HTMLElement>(`:is(${controls}):not(dialog *)`)?.blur();
  };
  addEventListener("pointerdown", () => (byPointer = true), true);
  // Capture phase, before the control acts: rebuilt rows and closed dialogs restore the previous focus.
  const pressed = "button, [role='button'], [type='checkbox']";
  addEventListener("click", ({ target }) => leave(target, pressed), true);
  // No click follows if the mouse leaves the control before the release, or if a photo replaces the control.
  const leavePressed = () => {
    byPointer = true;
    leave(document.activeElement, pressed);
  };
  for (const end of ["pointerup", "pointercancel"]) addEventListener(end, leavePressed, true);
  // On the next key press, because a select that closes unchanged fires no event.
  const leaveClosedList = () => {
    leave(document.activeElement, "select:not(:open)");
    byPointer = false;
  };
  addEventListener("keydown", leaveClosedList, true);
}

/** A control loses the focus while it is disabled. Restores the focus afterwards for keyboard users. */
function returnFocusAfterWork() {
  let busy: HTMLElement | null = null;
  const observer = new MutationObserver(() => {
    const focused = document.activeElement as HTMLElement;
    // The browser blurs a closed dialog's button only on the next frame, and the pedal may be pressed earlier.
    if (focused.closest("dialog:not([open])")) focused.blur();
    if (focused.matches(":disabled")) busy = focused.matches(":focus-visible") ? focused : null;
    // An error dialog keeps the focus until it closes.
    else if (busy?.matches(":enabled") && !dom.errorDialog.open) {
      if (focused === document.body || !focused.checkVisibility()) busy.focus();
      busy = null;
    }
  });
  observer.observe(document.body, { subtree: true, attributeFilter: ["disabled", "open"] });
}

export function registerFocusEvents() {
  leaveControlsUsedByPointer();
  returnFocusAfterWork();
}
