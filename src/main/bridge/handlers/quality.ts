/*
 * Answers quality status requests and passes the page's context to the indicator, with an empty
 * object when there is none.
 */
import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";

const quality = () => requireServices().camera.quality;

export function qualityHandlers() {
  return {
    "quality:status": () => quality().qualityStatus(),
    "quality:context": (context) => quality().indicator.updateQualityContext(context ?? {}),
  } satisfies Partial<Handlers>;
}
