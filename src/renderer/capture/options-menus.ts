import type { AppSettings } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { checkField } from "../core/field-problem.ts";
import { saveSettingsPatch } from "../core/settings.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translateWithParams } from "../core/translate.ts";

type MenuKind = "photo" | "video";

const MAX_DURATION_SECONDS = 7 * 24 * 3600;
/** The duration field's value while none is stored. */
const FALLBACK_DURATION_SECONDS = 60;
const DURATION_UNITS = [3600, 60, 1];

const menuElements = (kind: MenuKind) =>
  kind === "photo"
    ? { menu: dom.captureOptionsMenu, button: dom.captureOptionsButton }
    : { menu: dom.videoRecordingOptionsMenu, button: dom.videoRecordingOptionsButton };

const isMenuOpen: Record<MenuKind, boolean> = { photo: false, video: false };

function showMenu(kind: MenuKind, open: boolean) {
  isMenuOpen[kind] = open;
  const { menu, button } = menuElements(kind);
  menu.classList.toggle("hidden", !open);
  button.ariaExpanded = String(open);
}

/** Opening one menu closes the other. */
export function setAcquisitionOptionsMenuOpen(kind: MenuKind, open: boolean) {
  if (open) closeAcquisitionOptionsMenus();
  showMenu(kind, open);
  const first = menuElements(kind).menu.querySelector<HTMLElement>("select, input");
  if (open) requestAnimationFrame(() => first?.focus());
}

export function toggleAcquisitionOptionsMenu(kind: MenuKind) {
  setAcquisitionOptionsMenuOpen(kind, !isMenuOpen[kind]);
}

export function closeAcquisitionOptionsMenus() {
  showMenu("photo", false);
  showMenu("video", false);
}

function boundedAcquisitionMenuValue(value: unknown, maximum: number): number | null {
  const whole = Math.trunc(Number(value));
  return whole >= 1 && whole <= maximum ? whole : null;
}

/** Expresses a duration in the largest unit that gives a whole number. */
function acquisitionDurationParts(seconds: unknown, fallbackSeconds: number) {
  const duration = boundedAcquisitionMenuValue(seconds, MAX_DURATION_SECONDS) ?? fallbackSeconds;
  const unit = DURATION_UNITS.find((candidate) => duration % candidate === 0) ?? 1;
  return { value: duration / unit, unit };
}

const chosenUnit = (unitSelect: HTMLSelectElement) =>
  DURATION_UNITS.find((unit) => unit === Number(unitSelect.value)) ?? 1;

export function updateAcquisitionDurationInputMaximum(
  input: HTMLInputElement = dom.videoDurationLimitInput,
  unitSelect: HTMLSelectElement = dom.videoDurationLimitUnit,
) {
  input.max = String(Math.floor(MAX_DURATION_SECONDS / chosenUnit(unitSelect)));
}

/** Returns whole seconds, or null if the field is empty or invalid. */
export function acquisitionDurationSeconds(
  input: HTMLInputElement,
  unitSelect: HTMLSelectElement,
): number | null {
  updateAcquisitionDurationInputMaximum(input, unitSelect);
  if (!checkField(input, translateWithParams("durationInvalid", "", { max: input.max }))) return null;
  const value = boundedAcquisitionMenuValue(input.value, Number(input.max));
  return value && value * chosenUnit(unitSelect);
}

function setAcquisitionDurationInputs(
  input: HTMLInputElement,
  unitSelect: HTMLSelectElement,
  seconds: number,
  fallbackSeconds: number,
) {
  const { value, unit } = acquisitionDurationParts(seconds, fallbackSeconds);
  input.value = String(value);
  unitSelect.value = String(unit);
  updateAcquisitionDurationInputMaximum(input, unitSelect);
}

/** Shows the stored delays and duration. The duration is not overwritten while its menu is open. */
export function applyAcquisitionSettings() {
  const { captureDelaySeconds, videoRecordingDelaySeconds, videoRecordingDurationLimitSeconds } =
    state.settings;
  dom.captureDelaySelect.value = String(captureDelaySeconds || 0);
  dom.videoRecordingDelaySelect.value = String(videoRecordingDelaySeconds || 0);
  if (isMenuOpen.video) return;
  setAcquisitionDurationInputs(
    dom.videoDurationLimitInput,
    dom.videoDurationLimitUnit,
    videoRecordingDurationLimitSeconds,
    FALLBACK_DURATION_SECONDS,
  );
}

/** A failure shows a warning but does not prevent the photo or recording. */
export async function saveAcquisitionSettings(patch: Partial<AppSettings>) {
  try {
    await saveSettingsPatch(patch);
    applyAcquisitionSettings();
  } catch (error) {
    setCameraStatus((error as Error).message, "warning");
  }
}

export const chosenDelay = (select: HTMLSelectElement) => Number(select.value) || 0;

export function persistAcquisitionDelaySettings() {
  return saveAcquisitionSettings({
    captureDelaySeconds: chosenDelay(dom.captureDelaySelect),
    videoRecordingDelaySeconds: chosenDelay(dom.videoRecordingDelaySelect),
  });
}
