/*
 * Pairs a text key with its text for results that carry both; a null key gives null for both.
 */
import { VENDOR_TEXTS } from "../../shared/vendor-texts.ts";

export type VendorTextKey = keyof typeof VENDOR_TEXTS;

export function warningOf(key: VendorTextKey | null) {
  return { warning: key && VENDOR_TEXTS[key], warningKey: key };
}

export function reasonOf(key: VendorTextKey | null) {
  return { reason: key && VENDOR_TEXTS[key], reasonKey: key, reasonParams: null };
}
