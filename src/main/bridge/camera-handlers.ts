/*
 * Maps the camera, capture, session and calibration channels onto the camera service, filling in
 * defaults where a request leaves something open. The service is looked up anew for each call, so
 * no handler holds on to an old one. The live preview takes another way: answerPreviewPortRequests
 * listens for a message, checks the sender itself and passes an open port to the service. A picked
 * calibration image is copied to the temporary folder before its path goes back to the page.
 */
import { copyFile, readFile } from "node:fs/promises";
import { extname, join, resolve } from "node:path";
import type { Shell } from "@vistrel/shell";
import { CDS_CONTROL_FLAG_AUTO } from "../../shared/constants.ts";
import type { LanguageCode } from "../../shared/contract/index.ts";
import { PREVIEW_PORT_CHANNEL, PREVIEW_PORT_REQUEST_CHANNEL } from "../../shared/contract/index.ts";
import { sharedState } from "../app/state.ts";
import { readExifCaptureMetadata } from "../capture/metadata/exif-utils.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { mainText } from "../foundation/texts/index.ts";
import type { Handlers } from "./gate.ts";
import { assertTrustedIpcSender } from "./sender.ts";
import { requireServices } from "./services.ts";

const log = createLogger("main:ipc");
/**
 * Functions and not constants, because requireServices needs the services to be set up, which they
 * are not yet when this module is imported.
 */
const camera = () => requireServices().camera;
const capture = () => requireServices().camera.capture;

/**
 * Photo requests may be incomplete: an empty finger becomes L2, an empty sector becomes A, and a
 * storage mode other than "temporary" counts as "session". For the quality assessment ?? is used,
 * so an explicit false is kept and only a missing value becomes null.
 */
export function cameraHandlers(shell: Shell, language: LanguageCode) {
  return {
    "camera:list": () => camera().listCameras(),
    "camera:diagnostics": () => camera().diagnostics(),
    "camera:renderer-diagnostic": (diagnostic) => camera().handleRendererDiagnostic(diagnostic ?? {}),
    "camera:select": (request) => camera().selectCamera(request),
    "camera:stop": () => {
      camera().stopCamera();
      return { stopped: true };
    },

    "camera:capture": (request) =>
      capture().photos.capturePhoto({
        finger: request?.finger || "L2",
        fingerSector: request?.fingerSector || "A",
        storageMode: request?.storageMode === "temporary" ? "temporary" : "session",
        triggerQualityAssessment: request?.triggerQualityAssessment ?? null,
      }),
    "camera:recording-start": (options) => capture().video.startVideoRecording(options),
    "camera:recording-stop": () => capture().video.stopVideoRecording(),
    "camera:recording-status": () => capture().video.videoRecordingStatus(),

    "capture:remove": (request) => capture().sessions.removeCapture(request),
    "capture:save-measurements": (request) =>
      capture().measurements.saveCaptureMeasurements(request ?? { measurements: [] }),
    "session:info": () => capture().sessions.sessionInfo(),
    "session:new": () => capture().sessions.startNewSession(),
    "session:open-folder": () => capture().sessions.openSessionFolder(),
    "session:open-existing-folder": () => capture().sessions.openExistingSessionFolder(),
    "session:temporary-close-state": (state) => {
      // Replaces the whole state with checked values. A count of "3.9" becomes 3, -2 is raised to
      // 0, and a missing count gives NaN, which || turns into 0. Only the boolean true means a
      // running operation; the text "true" does not.
      sharedState.temporaryCaptureCloseState = {
        unsavedCount: Math.max(0, Math.trunc(Number(state?.unsavedCount) || 0)),
        operationInFlight: state?.operationInFlight === true,
      };
      return { applied: true };
    },

    "camera:video-procamp:has": () => {
      const has = camera().hasVideoProcAmp();
      log.info("IPC camera:video-procamp:has =>", has);
      return has;
    },
    "camera:video-procamp:list": ({ cameraKey, sessionId }) =>
      camera().listVideoProcAmp(cameraKey, sessionId),
    "camera:video-procamp:get": ({ cameraKey, sessionId, property }) =>
      camera().getVideoProcAmp(cameraKey, sessionId, property),
    "camera:video-procamp:set": ({ cameraKey, sessionId, property, value, flags }) =>
      camera().setVideoProcAmp(cameraKey, sessionId, property, value, flags ?? CDS_CONTROL_FLAG_AUTO),

    "quality:status": () => {
      // The user's wish comes from the settings and the rest from the camera's diagnostics, so
      // requested can be true while active is still false.
      const { qualityAssessmentEnabled: requested } = requireServices().settings.get();
      const { enabled: active, ready: workerReady, reason } = camera().diagnostics().quality;
      return { requested, modelsAvailable: false, workerReady, initializing: false, active, reason };
    },

    "calibration:list": () => camera().listCalibrations(),
    "calibration:pick-image": async () => {
      const path = await shell.dialogs.openFile({
        title: mainText(language, "calibrationPickImageTitle"),
        filters: [
          {
            name: mainText(language, "calibrationPickImagesFilter"),
            extensions: ["jpg", "jpeg", "png", "gif", "tif", "tiff", "bmp", "webp"],
          },
        ],
      });
      // A dialog closed without a choice returns the same two fields, both null, so the page can
      // read the answer in one way.
      return path
        ? copyPickedImage(resolve(path), shell.folders.temporary)
        : { path: null, focusPosition: null };
    },
  } satisfies Partial<Handlers>;
}

/** The page may only show files of a few folders, and the chosen one can lie anywhere. */
async function copyPickedImage(source: string, temporaryFolder: string) {
  // A file without an extension is treated as .jpg, which also sends it through the EXIF reading
  // below.
  const extension = extname(source) || ".jpg";
  // The process id keeps the copies of two running programs apart, the time those of picks made
  // one after another.
  const copy = join(temporaryFolder, `vistrel-calibration-picked-${process.pid}-${Date.now()}${extension}`);
  await copyFile(source, copy);
  // A failed copy rejects the request, while unreadable metadata merely leaves the focus position
  // null.
  return { path: copy, focusPosition: await readFocusPosition(source, extension) };
}

/**
 * Reads files ending in .jpg or .jpeg, in upper or lower case. A file that cannot be read or
 * parsed, or a position that is no finite number, gives null, so that poor metadata does not stop
 * the choice of an image.
 */
async function readFocusPosition(path: string, extension: string): Promise<number | null> {
  if (!/^\.jpe?g$/i.test(extension)) return null;
  try {
    const { focusPosition } = readExifCaptureMetadata(await readFile(path));
    return Number.isFinite(focusPosition) ? focusPosition! : null;
  } catch {
    return null;
  }
}

/** Connects the page to the live preview; a second request replaces the first one's port. */
export function answerPreviewPortRequests(shell: Shell): void {
  shell.listen(PREVIEW_PORT_REQUEST_CHANNEL, (sender) => {
    try {
      // Checked before a port is opened, so a rejected sender gets no port and cannot replace the
      // one in use. A message has no answer, hence the refusal is logged and not thrown.
      assertTrustedIpcSender(sender, PREVIEW_PORT_REQUEST_CHANNEL);
    } catch (error) {
      log.warn(`IPC ${PREVIEW_PORT_REQUEST_CHANNEL}: rejected sender`, describeError(error));
      return;
    }
    const { cameraService } = sharedState;
    // During shut-down nobody is left to fill the port.
    if (cameraService) cameraService.attachIpcPreviewPort(sender.contents.openPort(PREVIEW_PORT_CHANNEL));
  });
}
