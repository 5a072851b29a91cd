/** A comma is always the decimal separator, so "1,000" is 1. Null unless the text is a number above 0. */
export function parsePositiveDecimal(text: string): number | null {
  if (!/^[+-]?(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:e[+-]?\d+)?$/i.test(text.trim())) return null;
  const value = Number(text.replace(",", "."));
  return Number.isFinite(value) && value > 0 ? value : null;
}
