/** A comma is always the decimal separator, so "1,000" is 1 mm. Null unless the text is a number above 0. */
export function parseCalibrationDistanceMillimeters(text: string): number | null {
  if (!/^[+-]?(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:e[+-]?\d+)?$/i.test(text.trim())) return null;
  const distance = Number(text.replace(",", "."));
  return Number.isFinite(distance) && distance > 0 ? distance : null;
}
