// The L-shaped scale bar in the lower left corner of an image, drawn as in the web application's viewer.
import { CAMERA_TYPE, SMART_G_SCOPE_MODE } from "../../shared/constants.ts";

/** Tried in this order, which prefers 20 to 50 and 1 to 2. */
const PHYSICAL_SCALE_LEGEND_LENGTHS_MILLIMETERS = [100, 20, 50, 10, 1, 2, 5, 0.1, 0.2, 0.5, 0.01, 0.02, 0.05];

interface PhysicalScaleLegendGeometry {
  millimeters: number;
  text: string;
  /** The corner of the L. */
  x: number;
  y: number;
  lineLength: number;
  fontSize: number;
  lineWidth: number;
  textStrokeWidth: number;
}

/** In CSS pixels. Text on a picture scales with the picture, but never below this size. */
export const MIN_LABEL_SIZE = 12;

const isLength = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0;

/** A Smart G-Scope draws a ruler of its own into the picture in its capillary mode. */
export function shouldShowPhysicalScaleLegend(
  cameraType: string | null | undefined,
  deviceName: string | null | undefined,
  mode: number | null | undefined,
): boolean {
  const isSmartGScope =
    cameraType?.trim().toUpperCase() === CAMERA_TYPE.GSCOPE ||
    // Only a G-Scope reports a mode, whatever its device name.
    typeof mode === "number" ||
    deviceName
      ?.toLowerCase()
      .replace(/[\s_-]+/g, "")
      .includes("gscope");
  return !isSmartGScope || mode !== SMART_G_SCOPE_MODE.CAPILLARY;
}

/** The size in device pixels of a frame that is fitted into the viewport. */
export function physicalScaleLegendBackingSize(
  frameWidth: number,
  frameHeight: number,
  viewportWidth: number,
  viewportHeight: number,
  devicePixelRatio: number,
): { width: number; height: number } | null {
  if (![frameWidth, frameHeight, viewportWidth, viewportHeight].every(isLength)) return null;
  const fit = Math.min(viewportWidth / frameWidth, viewportHeight / frameHeight);
  const scale = fit * Math.min(Math.max(devicePixelRatio || 1, 1), 4);
  return {
    width: Math.max(1, Math.round(frameWidth * scale)),
    height: Math.max(1, Math.round(frameHeight * scale)),
  };
}

export function physicalScaleLegendMillimeters(wholeWidthMillimeters: unknown): number | null {
  if (!isLength(wholeWidthMillimeters)) return null;
  const fits = (length: number) =>
    length >= wholeWidthMillimeters / 12 && length <= wholeWidthMillimeters / 3;
  return PHYSICAL_SCALE_LEGEND_LENGTHS_MILLIMETERS.find(fits) ?? wholeWidthMillimeters / 10;
}

export function formatPhysicalScaleMillimeters(millimeters: number): string {
  return `${Number(millimeters.toPrecision(6))} mm`;
}

export function physicalScaleLegendGeometry(
  width: number,
  height: number,
  wholeWidthMillimeters: unknown,
): PhysicalScaleLegendGeometry | null {
  const millimeters = physicalScaleLegendMillimeters(wholeWidthMillimeters);
  if (millimeters === null || !isLength(width) || !isLength(height)) return null;
  return {
    millimeters,
    text: formatPhysicalScaleMillimeters(millimeters),
    x: 0.0175 * width,
    y: 0.95125 * height + 1,
    lineLength: (millimeters / (wholeWidthMillimeters as number)) * width,
    fontSize: Math.max(1, Math.round(height * 0.0175)),
    lineWidth: width * 0.001,
    textStrokeWidth: width * 0.0005,
  };
}

/** Returns false, and draws nothing, when the scale is unknown. `minFontSize` is in the context's units. */
export function drawPhysicalScaleLegend(
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  wholeWidthMillimeters: unknown,
  minFontSize: number,
): boolean {
  const bar = physicalScaleLegendGeometry(width, height, wholeWidthMillimeters);
  if (!bar) return false;
  const { x, y, lineLength } = bar;
  const fontSize = Math.max(bar.fontSize, minFontSize);
  context.save();
  context.strokeStyle = "black";
  context.fillStyle = "white";
  context.lineWidth = bar.lineWidth;
  context.lineCap = "square";
  context.beginPath();
  context.moveTo(x, y - lineLength);
  context.lineTo(x, y);
  context.lineTo(x + lineLength, y);
  context.stroke();
  context.font = `bold ${fontSize}px Arial`;
  // The outline goes behind the letters, which it would otherwise fill at small sizes; half of it is covered.
  context.lineWidth = 2 * Math.max(bar.textStrokeWidth, fontSize / MIN_LABEL_SIZE);
  context.lineJoin = "round";
  context.strokeText(bar.text, x + fontSize / 2, y - fontSize / 2);
  context.fillText(bar.text, x + fontSize / 2, y - fontSize / 2);
  context.restore();
  return true;
}
