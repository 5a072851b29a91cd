/*
 * Answers calibration requests by passing them to three parts of the camera service: magnification
 * for the list and the manual choice, the editor for capturing, saving and removing, and the image
 * store for picked files. Picking an image copies it through that store, and discarding acts on
 * the same store.
 */
import type { Shell } from "@vistrel/shell";
import { mainText } from "../../foundation/texts/index.ts";
import { safeString } from "../../foundation/utils.ts";
import { getLanguage } from "../../runtime/language.ts";
import { requireServices } from "../../runtime/services.ts";
import { fileRouteRoots } from "../../schemes/app-scheme.ts";
import type { Handlers } from "../gate.ts";

/**
 * Written without a leading dot, as the extensions list of the dialog filter below takes them.
 */
const IMAGE_EXTENSIONS = ["jpg", "jpeg", "png", "gif", "tif", "tiff", "bmp", "webp"];

const camera = () => requireServices().camera;

export function calibrationHandlers(shell: Shell) {
  return {
    "calibration:list": () => camera().magnification.listCalibrations(),
    "calibration:set": (request) =>
      camera().magnification.setManualCalibration(safeString(request?.referenceId)),
    "calibration:capture-frame": () => camera().calibrationEditor.captureCalibrationFrame(),
    "calibration:pick-image": async () => {
      // Read for each dialog, so the title and the filter name follow the language at that moment.
      const language = getLanguage(shell);
      const path = await shell.dialogs.openFile({
        title: mainText(language, "calibrationPickImageTitle"),
        filters: [{ name: mainText(language, "calibrationPickImagesFilter"), extensions: IMAGE_EXTENSIONS }],
      });
      // When the dialog gives no path, nothing is copied and the answer is { path: null }.
      return path ? camera().calibrationImages.copyPickedImage(path) : { path: null };
    },
    "calibration:discard-image": () => {
      camera().calibrationImages.discard();
      return { discarded: true };
    },
    "calibration:save": (request) =>
      camera().calibrationEditor.saveCalibration(request ?? {}, fileRouteRoots(shell)),
    "calibration:remove": (request) => camera().calibrationEditor.removeCalibration(request?.id),
  } satisfies Partial<Handlers>;
}
