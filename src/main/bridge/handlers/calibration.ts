import type { Shell } from "@vistrel/shell";
import type { LanguageCode } from "../../../shared/contract/index.ts";
import type { Handlers } from "../gate.ts";
import { pickCalibrationImage } from "../operations/calibration-image.ts";

export function calibrationHandlers(shell: Shell, language: LanguageCode) {
  return {
    "calibration:pick-image": () => pickCalibrationImage(shell, language),
  } satisfies Partial<Handlers>;
}
