import type { QualityAssessment } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { viewedMagnification } from "../core/selection.ts";
import { QUALITY_LABEL_KEYS, state } from "../core/state.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { shortNumber } from "../core/utilities.ts";

type Tone = "good" | "warn" | "bad";

const LEVEL_TONES: Readonly<Record<string, Tone>> = { GOOD: "good", WARN: "warn", BAD: "bad" };
const STYLES = ["good", "warn", "bad", "abcd-big"];

/** Above this a panoramic photo no longer shows the whole nail. */
const PANORAMIC_MAX_MAGNIFICATION = 100;
const SECTOR_MIN_MAGNIFICATION = 150;
const SECTOR_WIDTH_MM = { least: 1, most: 3 };

function qualityLabelText(label: string | null): string {
  const key = label && Object.hasOwn(QUALITY_LABEL_KEYS, label) ? QUALITY_LABEL_KEYS[label] : undefined;
  return (key && translate(key)) || translate("qualityUnknown");
}

function setIndicator(text: string, tone: Tone | null, index: number | null | undefined, extraClass = "") {
  const { qualityIndicator: box, previewHolder, qualityIndexBar: bar } = dom;
  box.classList.remove(...STYLES);
  bar.classList.remove(...STYLES);
  box.classList.toggle("hidden", tone === null);
  if (tone) {
    box.classList.add(tone);
    bar.classList.add(tone);
  }
  if (extraClass) box.classList.add(extraClass);
  previewHolder.classList.toggle("quality-frame-warn", tone === "warn");
  previewHolder.classList.toggle("quality-frame-bad", tone === "bad");
  // Skip unchanged text, because screen readers announce every write.
  if (dom.qualityIndicatorLabel.textContent !== text) dom.qualityIndicatorLabel.textContent = text;
  dom.qualityIndexRow.classList.toggle("hidden", index === undefined);
  const known = typeof index === "number" && Number.isFinite(index);
  dom.qualityIndexLabel.textContent =
    index === undefined ? "" : `${translate("qualityIndexLabel")}: ${known ? index.toFixed(2) : "?"}`;
  bar.value = known ? Math.min(Math.max(index, 0), 1) : 0;
}

export function hideQualityIndicator() {
  setIndicator("", null, undefined);
}

function showQualityIndicatorText(text: string, tone: Tone, extraClass = "") {
  setIndicator(text, tone, undefined, extraClass);
}

/** The ABCD sector shows its own notice instead of the live quality, even while a photo is viewed. */
function renderAbcdWarningIfNeeded(): boolean {
  if (state.selectedSector !== "ABCD") return false;
  const magnification = state.previewPaused ? viewedMagnification() : state.magnification?.magnification;
  if (Number(magnification) > PANORAMIC_MAX_MAGNIFICATION)
    showQualityIndicatorText(translate("abcdHighMagnificationWarning"), "bad", "abcd-big");
  else showQualityIndicatorText(translate("abcdPanoramicNote"), "warn");
  return true;
}

function renderMagnificationWarningsIfNeeded(): boolean {
  if (state.previewPaused || !state.magnification) return false;
  const magnification = Number(state.magnification.magnification);
  const width = Number(state.magnification.wholeWidthMillimeters);
  // Compared unrounded, displayed rounded.
  if (magnification > 0 && magnification < SECTOR_MIN_MAGNIFICATION) {
    const params = { magnification: shortNumber(magnification) };
    showQualityIndicatorText(translateWithParams("magnificationTooLowWarning", "", params), "warn");
    return true;
  }
  if (
    width > 0 &&
    width < Number.POSITIVE_INFINITY &&
    (width < SECTOR_WIDTH_MM.least || width > SECTOR_WIDTH_MM.most)
  ) {
    const params = { width: width.toFixed(1) };
    showQualityIndicatorText(translateWithParams("fieldOfViewWidthWarning", "", params), "warn");
    return true;
  }
  return false;
}

/** Stores the assessment for the next photo, and shows the most important warning or else the assessment. */
export function renderQualityIndicator(payload: QualityAssessment | null) {
  state.quality = payload ?? null;
  if (renderAbcdWarningIfNeeded() || renderMagnificationWarningsIfNeeded()) return;
  if (!payload || state.previewPaused) {
    hideQualityIndicator();
    return;
  }
  const issues = payload.mode === "issues" && Array.isArray(payload.issues) ? payload.issues : [];
  if (issues.length > 0) {
    const text = `${translate("qualityIssuesPrefix")}: ${issues.map(qualityLabelText).join(", ")}`;
    showQualityIndicatorText(text, "bad");
    return;
  }
  const tone = LEVEL_TONES[payload.qualityLevel] ?? "warn";
  setIndicator(qualityLabelText(payload.displayQualityLabel), tone, payload.qualityIndexClamped ?? null);
}

/** Tells the main process whether there is a live picture whose quality matters. */
export function updateQualityContext() {
  const context = { fingerSector: state.selectedSector, showingCapturedImage: state.previewPaused };
  // A failure is harmless: the next call sends the whole context again.
  OrbelleDesktopAPI.setQualityContext(context).catch(() => undefined);
}
