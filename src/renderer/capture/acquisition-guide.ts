import { type FingerSector, type FingerType, QUALITY_ISSUE_LABELS } from "../../shared/constants.ts";
import type { CaptureMetadata, QualityAssessment } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { FINGERS, type PageCapture, QUALITY_LABEL_KEYS, state } from "../core/state.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import type { TextKey } from "../i18n/tables.ts";
import { remoteImageFinger, remoteImageSector, remoteSubmissionImages } from "./captured-media.ts";
import { visibleSectors } from "./sectors.ts";

type Quality = QualityAssessment | null | undefined;

const ACQUISITION_REDO_ISSUES: readonly string[] = QUALITY_ISSUE_LABELS;

/** Photos whose perceptual hashes differ in at most this many bits count as duplicates. */
const DUPLICATE_MAX_BITS = 5;

interface AcquisitionCoachSlot {
  finger: FingerType;
  sector: FingerSector;
  covered: boolean;
  needsRedo: boolean;
  /** The upload of a photo has failed, so that only its temporary file exists. */
  notSaved: boolean;
  /** The latest photo is a near duplicate of another position's. */
  duplicate: boolean;
  calibrationWarning: boolean;
  quality: Quality;
}

type Slots = ReadonlyMap<string, AcquisitionCoachSlot>;

export const isAcquisitionCoachOn = () => state.settings.acquisitionCoachEnabled !== false;

const redoIssue = (quality: Quality) =>
  Array.isArray(quality?.issues)
    ? quality.issues.find((issue) => ACQUISITION_REDO_ISSUES.includes(issue))
    : undefined;

export function acquisitionCoachQualityNeedsRedo(quality: Quality): boolean {
  return quality?.qualityLevel === "BAD" || redoIssue(quality) !== undefined;
}

export function acquisitionCoachHasUsableCalibration(metadata: CaptureMetadata | undefined): boolean {
  return [metadata?.magnification, metadata?.wholeWidthMillimeters].every(
    (value) => Number(value) > 0 && Number.isFinite(Number(value)),
  );
}

/** A short description of a photo's quality; empty when unknown. */
export function acquisitionCoachQualityText(quality: Quality): string {
  const label = redoIssue(quality) ?? quality?.displayQualityLabel ?? "";
  return Object.hasOwn(QUALITY_LABEL_KEYS, label) ? translate(QUALITY_LABEL_KEYS[label]!, label) : "";
}

function capturePerceptualHash(capture: PageCapture): string {
  const hash = safeString(capture.metadata?.perceptualHash).toLowerCase();
  return /^[0-9a-f]{16}$/.test(hash) ? hash : "";
}

function perceptualHashDistanceForCoach(a: string, b: string): number {
  if (!a || !b) return 64;
  const difference = BigInt(`0x${a}`) ^ BigInt(`0x${b}`);
  return difference.toString(2).replaceAll("0", "").length;
}

/** Positions to cover. Photos without a sector count only when no other sector is in use. */
function acquisitionCoachSectors(): FingerSector[] {
  const sectors = visibleSectors().filter((sector) => sector !== "NONE");
  return sectors.length > 0 ? sectors : ["NONE"];
}

const slotKey = (finger: string, sector: string) => `${finger}:${sector}`;

const captureSlotKey = ({ metadata }: PageCapture) => slotKey(metadata?.finger, metadata?.fingerSector);

/** The state of every position. Its latest capture is judged, but any photo that is not saved counts. */
export function buildAcquisitionCoachSlots(): Slots {
  const latest = new Map(state.captures.map((capture) => [captureSlotKey(capture), capture]));
  const failed = new Set(
    state.captures.filter(({ uploadStatus }) => uploadStatus === "failed").map(captureSlotKey),
  );
  const remote = new Set(
    remoteSubmissionImages().map((image) => slotKey(remoteImageFinger(image), remoteImageSector(image))),
  );
  const slots = new Map<string, AcquisitionCoachSlot>();
  const hashed: { slot: AcquisitionCoachSlot; hash: string }[] = [];
  const sectors = acquisitionCoachSectors();
  for (const finger of FINGERS) {
    for (const sector of sectors) {
      const key = slotKey(finger, sector);
      const capture = latest.get(key);
      const quality = capture?.metadata.triggerQualityAssessment;
      const slot: AcquisitionCoachSlot = {
        finger,
        sector,
        covered: !failed.has(key) && (capture !== undefined || remote.has(key)),
        needsRedo: failed.has(key) || acquisitionCoachQualityNeedsRedo(quality),
        notSaved: failed.has(key),
        duplicate: false,
        calibrationWarning: capture !== undefined && !acquisitionCoachHasUsableCalibration(capture.metadata),
        quality,
      };
      slots.set(key, slot);
      const hash = capture && capturePerceptualHash(capture);
      if (hash) hashed.push({ slot, hash });
    }
  }
  hashed.forEach((one, index) => {
    for (const other of hashed.slice(index + 1)) {
      if (perceptualHashDistanceForCoach(one.hash, other.hash) > DUPLICATE_MAX_BITS) continue;
      for (const { slot } of [one, other]) slot.duplicate = slot.needsRedo = true;
    }
  });
  return slots;
}

/** The CSS class of a finger button, or of one of the finger's sector buttons. */
export function acquisitionCoachClass(slots: Slots, finger: FingerType, sector?: FingerSector): string {
  const relevant = [...slots.values()].filter(
    (slot) => slot.finger === finger && (sector === undefined || slot.sector === sector),
  );
  if (relevant.length === 0) return "";
  if (relevant.some((slot) => slot.needsRedo)) return "coach-needs-redo";
  return relevant.every((slot) => slot.covered) ? "coach-covered" : "coach-missing";
}

/** The guide's icon and message for a position. */
function advice(slot: AcquisitionCoachSlot | undefined): ["next" | "attention" | "covered", string] {
  const finger = slot?.finger ?? state.selectedFinger;
  const sector = slot?.sector ?? state.selectedSector;
  const text = (key: TextKey, reason = "") => translateWithParams(key, "", { finger, sector, reason });
  if (slot?.notSaved) return ["attention", text("acquisitionCoachNotSaved")];
  if (slot?.duplicate) return ["attention", text("acquisitionCoachDuplicate")];
  if (slot?.needsRedo) {
    const quality = acquisitionCoachQualityText(slot.quality);
    return ["attention", text("acquisitionCoachRedo", quality && `: ${quality}`)];
  }
  if (slot?.calibrationWarning) return ["attention", text("acquisitionCoachCalibration")];
  if (slot?.covered) return ["covered", text("acquisitionCoachCovered")];
  return ["next", text("acquisitionCoachMissing")];
}

export function renderAcquisitionCoach(slots = buildAcquisitionCoachSlots()) {
  const panel = dom.acquisitionCoach;
  panel.classList.toggle("hidden", !isAcquisitionCoachOn());
  if (!isAcquisitionCoachOn()) return;
  const all = [...slots.values()];
  const covered = all.filter((slot) => slot.covered).length;
  const needsAttention = all.some((slot) => slot.needsRedo || slot.calibrationWarning);
  const ready = covered === all.length && !needsAttention;
  const slot =
    all.find(({ notSaved }) => notSaved) ??
    slots.get(slotKey(state.selectedFinger, state.selectedSector)) ??
    all.find((other) => other.needsRedo || !other.covered);

  dom.acquisitionCoachProgress.max = Math.max(1, all.length);
  dom.acquisitionCoachProgress.value = covered;
  const params = { covered, total: all.length };
  dom.acquisitionCoachSummary.textContent = translateWithParams("acquisitionCoachProgress", "", params);
  panel.classList.toggle("ready", ready);
  panel.classList.toggle("needs-attention", needsAttention);
  const [icon, message] = ready ? ["covered", translate("acquisitionCoachReady")] : advice(slot);
  panel.dataset.advice = icon;
  // Skip unchanged text, because screen readers announce every write.
  if (dom.acquisitionCoachMessage.textContent !== message) dom.acquisitionCoachMessage.textContent = message;
}
