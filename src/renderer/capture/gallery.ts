import type { SubmissionImage } from "../../shared/contract/index.ts";
import { thumbnailUrlFromPath } from "../core/addresses.ts";
import { dom } from "../core/dom.ts";
import { element } from "../core/element.ts";
import { icon } from "../core/icon.ts";
import { emitPageEvent } from "../core/page-events.ts";
import { type MediaFilter, type PageCapture, state } from "../core/state.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import {
  isDirectUploadWorkflow,
  safeString,
  shortNumber,
  syncTemporaryCaptureCloseState,
} from "../core/utilities.ts";
import type { TextKey } from "../i18n/tables.ts";
import { createCaptureVideoThumbnail, releaseVideoThumbnails } from "../viewer/video-thumbnails.ts";
import {
  acquisitionCoachQualityNeedsRedo,
  acquisitionCoachQualityText,
  isAcquisitionCoachOn,
} from "./acquisition-guide.ts";
import {
  captureIsVideo,
  filteredCaptures,
  filteredRemoteImages,
  remoteImageSource,
  remoteImagesForSelection,
} from "./captured-media.ts";
import { captureReviewKey, currentReviewImageKey, remoteReviewKey } from "./review-order.ts";
import { getCapturesForSelection } from "./sectors.ts";
import { refreshSessionFolderActions } from "./session-folder.ts";

type FilterTexts = Record<"title" | "total" | "emptyPosition" | "emptyList", TextKey>;

const FILTER_TEXTS: Readonly<Record<MediaFilter, FilterTexts>> = {
  all: {
    title: "capturedMediaTitle",
    total: "totalCapturesLabel",
    emptyPosition: "captureNoCapturesForSelection",
    emptyList: "captureNoCapturesYet",
  },
  photos: {
    title: "capturedPhotosTitle",
    total: "totalPhotosLabel",
    emptyPosition: "captureNoPhotosForSelection",
    emptyList: "captureNoPhotosYet",
  },
  videos: {
    title: "capturedVideosTitle",
    total: "totalVideosLabel",
    emptyPosition: "captureNoVideosForSelection",
    emptyList: "captureNoVideosYet",
  },
};

const captureMediaFilterText = () => FILTER_TEXTS[state.captureMediaFilter];

const line = (key: TextKey, value: string) => `${translate(key)}: ${value}`;

function appendCaptureCardBadge(card: HTMLElement, badge: HTMLElement) {
  let row = card.querySelector(".capture-card-badges");
  if (!row) {
    row = element("div", "capture-card-badges");
    card.prepend(row);
  }
  row.append(badge);
}

/** The button is a sibling of the card, because screen readers cannot reach a control inside a button. */
function appendCaptureCardDeleteButton(card: HTMLElement, fileName: string) {
  const button = element("button", "ghost capture-card-delete");
  button.dataset.key = card.dataset.key;
  button.title = line("deleteLocalPreviewButton", fileName);
  button.ariaLabel = button.title;
  button.append(icon("#icon-x"));
  const entry = element("div", "capture-entry");
  entry.append(card, button);
  return entry;
}

/** Gives the card the role of a button. The event listeners are delegated to the list. */
function makeCaptureCardKeyboardAccessible(card: HTMLElement, name: string) {
  card.tabIndex = 0;
  card.role = "button";
  card.ariaPressed = String(card.dataset.key === currentReviewImageKey());
  // Hidden text instead of aria-label, which would have to contain all of the card's visible text.
  for (const part of card.children) part.ariaHidden = "true";
  card.prepend(element("span", "visually-hidden", name));
}

function thumbnail(source: string, name: string) {
  const image = element("img", "");
  image.loading = "lazy";
  image.decoding = "async";
  image.alt = name;
  image.addEventListener("error", () => {
    image.alt = `${name} (${translate("capturePreviewUnavailable")})`;
    image.classList.add("preview-unavailable");
  });
  if (source) image.src = source;
  return image;
}

/** Every line is plain text: names come from files and devices. */
function textBlock(name: string, ...lines: (HTMLElement | string)[]) {
  const block = element("div", "capture-card-text");
  block.title = name;
  block.append(element("strong", "", name));
  for (const entry of lines.filter(Boolean))
    block.append(typeof entry === "string" ? element("span", "", entry) : entry);
  return block;
}

function newCard(key: string, className: string) {
  const card = element("div", `capture-card ${className}`);
  card.dataset.key = key;
  if (key !== currentReviewImageKey()) return card;
  card.classList.add("selected");
  const text = translate("captureSelectedLabel");
  const badge = element("span", "capture-card-badge capture-selection-badge", `✓ ${text}`);
  badge.title = text;
  appendCaptureCardBadge(card, badge);
  return card;
}

function cardLabel(key: TextKey, name: string, finger: unknown, sector: unknown) {
  return translateWithParams(key, "", { n: name, finger: safeString(finger), sector: safeString(sector) });
}

function remoteCard(image: SubmissionImage) {
  const name = image.imageFileName || image.imageId;
  const card = newCard(remoteReviewKey(image.imageId), "remote");
  const existing = translate("captureExistingLabel");
  appendCaptureCardBadge(card, element("span", "capture-card-badge existing-badge", existing));
  card.append(
    thumbnail(remoteImageSource(image), name),
    textBlock(
      name,
      existing,
      Number.isFinite(image.augments) ? line("magnificationLabel", `${shortNumber(image.augments!)}x`) : "",
      image.sourceName ? line("deviceLabel", image.sourceName) : "",
    ),
  );
  makeCaptureCardKeyboardAccessible(
    card,
    cardLabel("captureCardAriaLabel", name, image.imageType, image.quadrant),
  );
  return appendCaptureCardDeleteButton(card, name);
}

/** The acquisition guide's hint; empty for a photo of good quality. */
function guideLine({ metadata }: PageCapture): HTMLElement | string {
  const quality = metadata?.triggerQualityAssessment;
  const redo = acquisitionCoachQualityNeedsRedo(quality);
  const warn = quality?.qualityLevel === "WARN";
  if (!isAcquisitionCoachOn() || !(redo || warn || quality?.displayQualityLabel === "LOW_QUALITY")) return "";
  const text =
    acquisitionCoachQualityText(quality) || translate(warn ? "qualityLabelMedium" : "qualityLabelLow");
  return element("span", redo ? "bad" : "warn", line("acquisitionCoachTitle", text));
}

function uploadLine({ uploadStatus, uploadError }: PageCapture): HTMLElement | string {
  if (uploadStatus === "failed")
    return element(
      "span",
      "bad",
      [translate("captureUploadFailedLabel"), uploadError].filter(Boolean).join(": "),
    );
  if (uploadStatus === "uploading") return translate("captureUploadingLabel");
  return uploadStatus === "uploaded" ? translate("captureSavedRemoteLabel") : "";
}

function localCardClass({ metadata, uploadStatus }: PageCapture): string {
  const level = isAcquisitionCoachOn() ? metadata?.triggerQualityAssessment?.qualityLevel : undefined;
  const quality = { BAD: "coach-quality-bad", WARN: "coach-quality-warn", GOOD: "" };
  const upload = { failed: "upload-failed", uploading: "uploading", uploaded: "uploaded" };
  return [level && quality[level], uploadStatus && upload[uploadStatus]].filter(Boolean).join(" ");
}

function retryAction(capture: PageCapture) {
  const button = element("button", "button capture-card-retry", translate("retryUploadButton"));
  button.dataset.key = captureReviewKey(capture);
  button.ariaLabel = line("retryUploadButton", capture.fileName);
  const row = element("div", "capture-card-actions");
  row.append(button);
  return row;
}

function localCard(capture: PageCapture) {
  const { fileName, metadata, uploadStatus } = capture;
  const video = captureIsVideo(capture);
  const card = newCard(captureReviewKey(capture), localCardClass(capture));
  if (isDirectUploadWorkflow()) {
    if (uploadStatus === "uploaded")
      appendCaptureCardBadge(
        card,
        element("span", "capture-card-badge saved-badge", translate("captureSavedRemoteLabel")),
      );
    else if (!uploadStatus)
      appendCaptureCardBadge(
        card,
        element("span", "capture-card-badge new-badge", translate("captureNewLabel")),
      );
  }
  const magnification = metadata?.magnification;
  card.append(
    video ? createCaptureVideoThumbnail(capture) : thumbnail(thumbnailUrlFromPath(capture.path), fileName),
    textBlock(
      fileName,
      line("magnificationLabel", Number.isFinite(magnification) ? `${shortNumber(magnification!)}x` : "?"),
      line("deviceLabel", metadata?.deviceName || translate("captureUnknownDevice")),
      guideLine(capture),
      uploadLine(capture),
    ),
  );
  makeCaptureCardKeyboardAccessible(
    card,
    cardLabel(
      video ? "captureVideoCardAriaLabel" : "captureCardAriaLabel",
      fileName,
      metadata?.finger,
      metadata?.fingerSector,
    ),
  );
  const entry = appendCaptureCardDeleteButton(card, fileName);
  if (uploadStatus === "failed") entry.append(retryAction(capture));
  return entry;
}

function renderHeader(texts: FilterTexts, total: number) {
  for (const [target, key] of [
    [dom.capturedMediaTitle, texts.title],
    [dom.globalCaptureCountLabel, texts.total],
  ] as const) {
    // A later language change reads the key from this attribute.
    target.dataset.i18n = key;
    target.textContent = translate(key);
  }
  dom.globalCaptureCount.textContent = String(total);
  dom.globalCaptureCount.title = translate(texts.total);
  for (const button of dom.captureMediaFilter.querySelectorAll("button")) {
    const active = button.dataset.captureMediaFilter === state.captureMediaFilter;
    button.classList.toggle("active", active);
    button.ariaPressed = String(active);
  }
}

function emptyListText(texts: FilterTexts, total: number): string {
  const { selectedFinger: finger, selectedSector: sector } = state;
  return total > 0
    ? translateWithParams(texts.emptyPosition, "", { finger, sector })
    : translate(texts.emptyList);
}

/** Thumbnails that can be reused. A thumbnail that failed is loaded again. */
const PICTURE = ":is(.capture-card > img, .video-thumbnail):not(.preview-unavailable)";

/** Replaces the cards, and keeps the loaded thumbnails, the scroll position and the keyboard focus. */
function replaceCards(entries: HTMLElement[]) {
  const list = dom.capturesList;
  const cardsByKey = () =>
    new Map([...list.querySelectorAll<HTMLElement>(".capture-card")].map((card) => [card.dataset.key, card]));
  const previous = cardsByKey();
  const focused = (document.activeElement as HTMLElement | null)?.dataset.key;
  for (const entry of entries) {
    const picture = entry.querySelector<HTMLImageElement>(PICTURE);
    const key = picture?.closest<HTMLElement>(".capture-card")?.dataset.key;
    const loaded = previous.get(key)?.querySelector<HTMLImageElement>(PICTURE);
    // A video thumbnail has no `src`, so the key alone identifies the video.
    if (picture && loaded && loaded.src === picture.src) picture.replaceWith(loaded);
  }
  releaseVideoThumbnails(list);
  const { scrollTop } = list;
  list.replaceChildren(...entries);
  list.scrollTop = scrollTop;
  if (focused) cardsByKey().get(focused)?.focus({ preventScroll: true });
}

/** Lists the captures of the selected position, the latest first. */
export function renderCaptures() {
  syncTemporaryCaptureCloseState();
  const texts = captureMediaFilterText();
  const total = filteredCaptures().length + filteredRemoteImages().length;
  renderHeader(texts, total);
  refreshSessionFolderActions();
  const entries = [
    ...remoteImagesForSelection().reverse().map(remoteCard),
    ...getCapturesForSelection().reverse().map(localCard),
  ];
  replaceCards(entries.length > 0 ? entries : [element("p", "capture-empty", emptyListText(texts, total))]);
  void emitPageEvent("capturesChanged");
}
