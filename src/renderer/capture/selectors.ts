import type { FingerSector, FingerType } from "../../shared/constants.ts";
import { dom } from "../app/dom.ts";
import { FINGER_LABEL_KEYS, FINGERS, type PageCapture, SECTOR_LABEL_KEYS, state } from "../app/state.ts";
import { translate } from "../i18n/translate.ts";
import { renderQualityIndicator, updateQualityContext } from "../preview/quality-indicator.ts";
import { autoAdvanceOrder, visibleSectors } from "./sectors.ts";

function passesMediaFilter(capture: PageCapture): boolean {
  return (
    state.captureMediaFilter === "all" ||
    (state.captureMediaFilter === "videos") === (capture.mediaType === "video")
  );
}

function captureCount(finger: FingerType, sector?: FingerSector): number {
  return state.captures.filter(
    ({ metadata }, index) =>
      passesMediaFilter(state.captures[index]!) &&
      metadata?.finger === finger &&
      (!sector || metadata.fingerSector === sector),
  ).length;
}

function selectorButton(code: string, name: string, count: number, active: boolean, onClick: () => void) {
  const button = document.createElement("button");
  const label = document.createElement("span");
  label.className = "selector-button-label";
  label.textContent = code === "NONE" ? "?" : code;
  button.append(label);
  button.dataset.code = code;
  button.title = name;
  // Whoever works by voice says what the button shows.
  const spoken = code === "NONE" || name.includes(code) ? name : `${code} ${name}`;
  button.setAttribute("aria-label", `${spoken}: ${count}`);
  button.setAttribute("aria-pressed", String(active));
  button.classList.toggle("active", active);
  if (count > 0) {
    const badge = document.createElement("span");
    badge.className = "selector-count-badge";
    badge.textContent = String(count);
    badge.ariaHidden = "true";
    button.append(badge);
    button.classList.add("has-capture", "has-count");
  }
  button.addEventListener("click", onClick);
  return button;
}

/** Rebuilds a row without taking the focus from whoever works with the keyboard. */
function replaceButtons(row: HTMLElement, buttons: HTMLButtonElement[]) {
  const focused = row.contains(document.activeElement)
    ? (document.activeElement as HTMLElement).dataset.code
    : null;
  row.replaceChildren(...buttons);
  buttons.find((button) => button.dataset.code === focused)?.focus();
}

function buildFingerButtons() {
  const buttons = FINGERS.map((finger) =>
    selectorButton(
      finger,
      translate(FINGER_LABEL_KEYS[finger]),
      captureCount(finger),
      finger === state.selectedFinger,
      () => selectPosition(finger, state.selectedSector),
    ),
  );
  replaceButtons(dom.fingerButtons, buttons);
}

function buildSectorButtons() {
  const sectors = visibleSectors();
  if (!sectors.includes(state.selectedSector)) state.selectedSector = sectors[0] ?? "A";
  const buttons = sectors.map((sector) =>
    selectorButton(
      sector,
      translate(SECTOR_LABEL_KEYS[sector]),
      captureCount(state.selectedFinger, sector),
      sector === state.selectedSector,
      () => selectPosition(state.selectedFinger, sector),
    ),
  );
  replaceButtons(dom.sectorButtons, buttons);
}

/** Beside the shutter: where will this photo go? */
function renderPositionStamp() {
  for (const finger of dom.positionStamp.querySelectorAll<SVGElement>("[data-finger]"))
    finger.classList.toggle("chosen", finger.dataset.finger === state.selectedFinger);
  dom.positionStamp.querySelector(".finger")!.textContent = state.selectedFinger;
  dom.positionStamp.querySelector(".sector")!.textContent =
    state.selectedSector === "NONE" ? "?" : state.selectedSector;
}

export function refreshSelectors() {
  buildFingerButtons();
  buildSectorButtons();
  renderPositionStamp();
  updateQualityContext();
  renderQualityIndicator(state.quality);
}

function selectPosition(finger: FingerType, sector: FingerSector) {
  state.selectedFinger = finger;
  state.selectedSector = sector;
  refreshSelectors();
}

function neighbour<T>(list: readonly T[], current: T, step: 1 | -1): T {
  const index = list.indexOf(current);
  return (index >= 0 && list[index + step]) || current;
}

export const goToPreviousSector = () =>
  selectPosition(state.selectedFinger, neighbour(autoAdvanceOrder(), state.selectedSector, -1));
export const goToNextSector = () =>
  selectPosition(state.selectedFinger, neighbour(autoAdvanceOrder(), state.selectedSector, 1));
export const goToPreviousFinger = () =>
  selectPosition(neighbour(FINGERS, state.selectedFinger, -1), state.selectedSector);
export const goToNextFinger = () =>
  selectPosition(neighbour(FINGERS, state.selectedFinger, 1), state.selectedSector);
