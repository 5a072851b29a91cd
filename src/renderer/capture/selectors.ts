import type { FingerSector, FingerType } from "../../shared/constants.ts";
import { dom } from "../core/dom.ts";
import { element } from "../core/element.ts";
import { getSelectedCapture, getSelectedRemoteImage } from "../core/selection.ts";
import { FINGER_LABEL_KEYS, FINGERS, type MediaFilter, SECTOR_LABEL_KEYS, state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { renderQualityIndicator, updateQualityContext } from "../preview/quality-indicator.ts";
import {
  acquisitionCoachClass,
  buildAcquisitionCoachSlots,
  isAcquisitionCoachOn,
  renderAcquisitionCoach,
} from "./acquisition-guide.ts";
import {
  captureCountForFinger,
  captureCountForSector,
  remoteImageFinger,
  remoteImageSector,
} from "./captured-media.ts";
import { renderCaptures } from "./gallery.ts";
import { firstSector, getCapturesForSelection, visibleSectors } from "./sectors.ts";
import { updateCapillaroscopyContext } from "./submission-context.ts";
import { backToLiveViewer, leaveViewer } from "./viewing.ts";

interface SelectorButton {
  code: string;
  label: string;
  name: string;
  count: number;
  active: boolean;
  guideClass: string;
  select: () => void;
}

function appendSelectorButtonContent(button: HTMLButtonElement, label: string, count: number) {
  const text = element("span", "selector-button-label", label);
  // Voice control needs the visible label in the accessible name, unless the name already contains it.
  text.ariaHidden = String(label === "?" || button.title.includes(label));
  button.append(text, element("span", "visually-hidden", `${button.title}: ${count}`));
  if (count === 0) return;
  const badge = element("span", "selector-count-badge", String(count));
  badge.ariaHidden = "true";
  button.append(badge);
  button.classList.add("has-count");
}

/** Updates the row's button of this position, or makes a new one. */
function selectorButton(
  row: HTMLElement,
  { code, label, name, count, active, guideClass, select }: SelectorButton,
) {
  const button = row.querySelector<HTMLButtonElement>(`[data-code="${code}"]`) ?? element("button", "");
  button.replaceChildren();
  button.className = "";
  button.dataset.code = code;
  button.title = name;
  button.ariaPressed = String(active);
  button.classList.toggle("active", active);
  button.classList.toggle("has-capture", count > 0);
  if (guideClass && isAcquisitionCoachOn()) button.classList.add(guideClass);
  appendSelectorButtonContent(button, label, count);
  button.onclick = () => {
    select();
    refreshSelectors();
  };
  return button;
}

/** Leaves buttons that stay in their place: one may have the focus, or be pressed while a photo arrives. */
function showButtons(row: HTMLElement, buttons: HTMLButtonElement[]) {
  for (const button of [...row.querySelectorAll("button")]) if (!buttons.includes(button)) button.remove();
  buttons.forEach((button, index) => {
    const next = row.children[index] ?? null;
    if (next !== button) row.insertBefore(button, next);
  });
}

function buildFingerButtons(slots = buildAcquisitionCoachSlots()) {
  const button = (finger: FingerType) =>
    selectorButton(dom.fingerButtons, {
      code: finger,
      label: finger,
      name: translate(FINGER_LABEL_KEYS[finger]),
      count: captureCountForFinger(finger),
      active: finger === state.selectedFinger,
      guideClass: acquisitionCoachClass(slots, finger),
      select: () => {
        state.selectedFinger = finger;
      },
    });
  showButtons(dom.fingerButtons, FINGERS.map(button));
}

function buildSectorButtons(slots = buildAcquisitionCoachSlots()) {
  const sectors = visibleSectors();
  const finger = state.selectedFinger;
  if (!sectors.includes(state.selectedSector)) state.selectedSector = firstSector();
  const button = (sector: FingerSector) =>
    selectorButton(dom.sectorButtons, {
      code: sector,
      label: sector === "NONE" ? "?" : sector,
      name: translate(SECTOR_LABEL_KEYS[sector]),
      count: captureCountForSector(finger, sector),
      active: sector === state.selectedSector,
      guideClass: acquisitionCoachClass(slots, finger, sector),
      select: () => {
        state.selectedSector = sector;
      },
    });
  showButtons(dom.sectorButtons, sectors.map(button));
}

/** Shows the next photo's position beside the capture button. */
function renderPositionStamp() {
  const { selectedFinger, selectedSector } = state;
  for (const finger of dom.positionStamp.querySelectorAll<SVGElement>("[data-finger]"))
    finger.classList.toggle("chosen", finger.dataset.finger === selectedFinger);
  dom.positionStamp.querySelector(".finger")!.textContent = selectedFinger;
  dom.positionStamp.querySelector(".sector")!.textContent = selectedSector === "NONE" ? "?" : selectedSector;
  // The button changes with each photo, so a double click takes only one (see app/double-click.ts).
  dom.captureButton.dataset.nextPhoto = `${selectedFinger}/${selectedSector} ${state.captures.length}`;
}

/**
 * The position that the main process keeps for a page that starts again after a crash. The page's initial position is
 * not sent, because it would replace the one to go on with.
 */
let sentPosition = `${state.selectedFinger}/${state.selectedSector}`;

function sendPosition() {
  const { selectedFinger: finger, selectedSector: fingerSector } = state;
  if (sentPosition === `${finger}/${fingerSector}`) return;
  sentPosition = `${finger}/${fingerSector}`;
  OrbelleDesktopAPI.setCapturePosition({ finger, fingerSector }).catch(() => undefined);
}

/** Renders the selected position in both button rows, the guide and the position stamp. */
export function renderPosition() {
  const slots = buildAcquisitionCoachSlots();
  buildFingerButtons(slots);
  buildSectorButtons(slots);
  renderPositionStamp();
  renderAcquisitionCoach(slots);
  sendPosition();
}

/** Whether the viewed item no longer matches the selected position and filter. */
function isViewedItemElsewhere(): boolean {
  const capture = getSelectedCapture();
  if (capture) return !getCapturesForSelection().includes(capture);
  const image = getSelectedRemoteImage();
  return (
    image !== null &&
    (state.captureMediaFilter === "videos" ||
      remoteImageFinger(image) !== state.selectedFinger ||
      remoteImageSector(image) !== state.selectedSector)
  );
}

/** Call after every change of the position, the filter, the captures or the settings. */
export function refreshSelectors({ renderCaptureList = true } = {}) {
  if (isViewedItemElsewhere()) backToLiveViewer();
  renderPosition();
  if (renderCaptureList) renderCaptures();
  updateQualityContext();
  renderQualityIndicator(state.quality);
  updateCapillaroscopyContext();
}

export function setCaptureMediaFilter(filter: MediaFilter) {
  if (filter === state.captureMediaFilter) return;
  state.captureMediaFilter = filter;
  if (isViewedItemElsewhere()) leaveViewer();
  refreshSelectors();
}
