import type { CaptureMetadata, FrameSize } from "../../../shared/contract/index.ts";
import type { CaptureCandidate } from "./capture-frame.ts";

type Scale = Partial<Pick<CaptureMetadata, "magnification" | "wholeWidthMillimeters">>;

/**
 * The pictures that can become the photo, whose scale was read with the first frame. If the scale has changed since,
 * the later ones may show another magnification.
 */
export function picturesOfPress(
  frames: CaptureCandidate[],
  still: CaptureCandidate | null,
  scale: Scale,
  scaleNow: Scale | null,
): CaptureCandidate[] {
  const first = frames[0]!;
  const isSameScale =
    isClose(scale.wholeWidthMillimeters, scaleNow?.wholeWidthMillimeters) &&
    isClose(scale.magnification, scaleNow?.magnification);
  if (!isSameScale) return [first];
  const isBetter = still && hasSameShape(still.frame, first.frame) && still.frame.width >= first.frame.width;
  return isBetter ? [still] : frames;
}

/** Readings vary a little while nobody touches the microscope. */
function isClose(value: number | null = null, other: number | null = null): boolean {
  return value === other || (value !== null && other !== null && Math.abs(value / other - 1) < 0.01);
}

/** A picture of another shape shows another field of view, for which the stream's scale would be wrong. */
const hasSameShape = (picture: FrameSize, frame: FrameSize) =>
  picture.width * frame.height === picture.height * frame.width;
