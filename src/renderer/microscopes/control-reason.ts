import type { ControlReason } from "../../shared/contract/index.ts";
import { translateSent } from "../core/translate.ts";

/** Empty when the response gives no reason. */
export function translatedReason({ reason, reasonKey, reasonParams }: Partial<ControlReason>): string {
  return translateSent(reasonKey, reason || reasonKey || "", reasonParams);
}
