import { dom } from "../core/dom.ts";
import { isGScope } from "../core/selection.ts";
import { state } from "../core/state.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import { showErrorDialog } from "../dialogs/messages.ts";
import type { TextKey } from "../i18n/tables.ts";

const HANDS_FREE_ACTION_LABEL_KEYS = {
  capture: "handsFreeActionCapture",
  removeSelected: "handsFreeActionRemoveSelected",
  recordVideo: "handsFreeActionRecordVideo",
  previousSector: "handsFreeActionPreviousSector",
  nextSector: "handsFreeActionNextSector",
  previousFinger: "handsFreeActionPreviousFinger",
  nextFinger: "handsFreeActionNextFinger",
  gscopeAutoFocus: "handsFreeActionGscopeAutoFocus",
  gscopeFocusUp: "handsFreeActionGscopeFocusUp",
  gscopeFocusDown: "handsFreeActionGscopeFocusDown",
} as const satisfies Record<string, TextKey>;

export type HandsFreeAction = keyof typeof HANDS_FREE_ACTION_LABEL_KEYS;
const HANDS_FREE_SETTING_ACTIONS = Object.keys(HANDS_FREE_ACTION_LABEL_KEYS) as HandsFreeAction[];

type KeyAction = HandsFreeAction | "help" | "developerTools";

/** Built-in keys. A shortcut may use one only for the same action. */
const BUILT_IN_KEYS: Readonly<Record<string, KeyAction>> = {
  F1: "help",
  "Ctrl+Shift+KeyI": "developerTools",
  "Meta+Shift+KeyI": "developerTools",
  F2: "previousSector",
  F3: "nextSector",
  F5: "previousFinger",
  F6: "nextFinger",
  F4: "capture",
  F10: "capture",
  F11: "capture",
  F12: "capture",
  Space: "capture",
  "Ctrl+Alt+KeyC": "capture",
};

function actionName(action: KeyAction): string {
  if (action === "developerTools") return "DevTools";
  return translate(action === "help" ? "helpDialogTitle" : HANDS_FREE_ACTION_LABEL_KEYS[action]);
}

const shortcutInputs = () => [...dom.handsFreeShortcutSettings.querySelectorAll("input")];

function isRowShown(action: HandsFreeAction): boolean {
  if (action === "recordVideo") return state.videoRecording.available;
  if (!action.startsWith("gscope")) return true;
  return state.cameras.some(isGScope);
}

function rowButton(textKey: TextKey, labelledBy: string, onClick: () => void) {
  const button = document.createElement("button");
  button.className = "button quiet";
  button.textContent = translate(textKey);
  // Include the row's caption in the accessible name.
  button.id = `${labelledBy}-${textKey}`;
  button.setAttribute("aria-labelledby", `${button.id} ${labelledBy}`);
  button.addEventListener("click", onClick);
  return button;
}

export function renderHandsFreeShortcutSettings() {
  const rows = HANDS_FREE_SETTING_ACTIONS.map((action) => {
    const row = document.createElement("div");
    // A hidden row keeps its binding, which is checked and saved like the others.
    row.className = `shortcut-row${isRowShown(action) ? "" : " hidden"}`;
    const caption = document.createElement("span");
    caption.id = `hands-free-${action}`;
    caption.textContent = translate(HANDS_FREE_ACTION_LABEL_KEYS[action], action);
    const input = document.createElement("input");
    input.className = "field";
    input.readOnly = true;
    input.placeholder = translate("handsFreeUnassigned");
    input.setAttribute("aria-labelledby", caption.id);
    input.dataset.shortcutAction = action;
    setShortcut(input, safeString(state.settings.handsFreeShortcuts[action]));
    const record = rowButton("handsFreeRecord", caption.id, () => startHandsFreeShortcutRecording(input));
    const clear = rowButton("handsFreeClear", caption.id, () => {
      setShortcut(input, "");
      stopHandsFreeShortcutRecording();
    });
    row.append(caption, input, record, clear);
    return row;
  });
  dom.handsFreeShortcutSettings.replaceChildren(...rows);
}

/** The binding is stored separately from the input's value, which shows a prompt while recording. */
function setShortcut(input: HTMLInputElement, shortcut: string) {
  input.dataset.shortcutValue = shortcut;
  input.value = shortcut;
}

/** Returns the bindings of all rows, or null after showing a conflict. */
export function handsFreeShortcutsFromDialog(): Record<string, string> | null {
  const shortcuts: Partial<Record<HandsFreeAction, string>> = {};
  for (const { dataset } of shortcutInputs()) {
    const action = dataset.shortcutAction as HandsFreeAction;
    const shortcut = safeString(dataset.shortcutValue);
    if (!shortcut) continue;
    const earlier = HANDS_FREE_SETTING_ACTIONS.find((candidate) => shortcuts[candidate] === shortcut);
    const other = earlier ?? BUILT_IN_KEYS[shortcut] ?? action;
    if (other !== action) {
      // Both are named, because one of the rows can be hidden.
      const names = { shortcut, action: actionName(action), other: actionName(other) };
      showErrorDialog(translate("settingsDialogTitle"), translateWithParams("handsFreeConflict", "", names));
      return null;
    }
    shortcuts[action] = shortcut;
  }
  return shortcuts;
}

/** Names the bindings that the settings did not accept: some keys cannot be used. */
export function refusedShortcutsText(requested: Record<string, string>): string {
  const refused = HANDS_FREE_SETTING_ACTIONS.filter(
    (action) => requested[action] && !state.settings.handsFreeShortcuts[action],
  );
  const keys = refused.map((action) => `${requested[action]} (${actionName(action)})`);
  return keys.length > 0 ? translateWithParams("handsFreeRefused", "", { keys: keys.join(", ") }) : "";
}

const MODIFIER_CODE = /^(?:Control|Alt|Shift|Meta)(?:Left|Right)$/;

/** The key combination as stored in the settings, such as "Ctrl+Alt+KeyC"; "" for a bare modifier. */
export function shortcutFromKeyboardEvent(event: KeyboardEvent): string {
  if (!event.code || MODIFIER_CODE.test(event.code)) return "";
  return [
    event.ctrlKey && "Ctrl",
    event.altKey && "Alt",
    event.shiftKey && "Shift",
    event.metaKey && "Meta",
    event.code,
  ]
    .filter(Boolean)
    .join("+");
}

let handsFreeShortcutRecordingInput: HTMLInputElement | null = null;

function startHandsFreeShortcutRecording(input: HTMLInputElement) {
  stopHandsFreeShortcutRecording();
  handsFreeShortcutRecordingInput = input;
  input.classList.add("recording");
  input.value = translate("handsFreeRecording");
  input.focus();
}

/** Ends the recording and replaces the prompt with the row's binding. */
export function stopHandsFreeShortcutRecording() {
  const input = handsFreeShortcutRecordingInput;
  if (!input) return;
  handsFreeShortcutRecordingInput = null;
  input.classList.remove("recording");
  setShortcut(input, input.dataset.shortcutValue ?? "");
}

/** Consumes the key press if a row is recording. Returns whether it did. */
export function consumeHandsFreeShortcutRecording(event: KeyboardEvent): boolean {
  const input = handsFreeShortcutRecordingInput;
  if (!input) return false;
  event.preventDefault();
  event.stopPropagation();
  const shortcut = shortcutFromKeyboardEvent(event);
  // Ignore bare modifiers, and repeats of the key that activated "Record".
  if (!shortcut || event.repeat) return true;
  if (event.code === "Backspace" || event.code === "Delete") setShortcut(input, "");
  else if (event.code !== "Escape") setShortcut(input, shortcut);
  stopHandsFreeShortcutRecording();
  return true;
}
