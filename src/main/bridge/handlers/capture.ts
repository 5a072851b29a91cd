import type { CapturePosition, CaptureRequest } from "../../../shared/contract/index.ts";
import { requireServices } from "../../runtime/services.ts";
import { sharedState } from "../../runtime/state.ts";
import type { Handlers } from "../gate.ts";

const capture = () => requireServices().camera.capture;

export function captureHandlers() {
  return {
    "camera:capture": async (request) => {
      const { camera, cloud } = requireServices();
      const photo: CaptureRequest = {
        finger: request?.finger || "L2",
        fingerSector: request?.fingerSector || "A",
        storageMode: request?.storageMode === "temporary" ? "temporary" : "session",
        triggerQualityAssessment: request?.triggerQualityAssessment ?? null,
        destination: request?.destination,
      };
      // The page sends its position only when that changes, so it has not sent the one at which it started.
      const { finger, fingerSector } = photo;
      sharedState.capturePosition = { finger, fingerSector } as CapturePosition;
      return camera.capture.photos.capturePhoto(photo, (saved) => cloud.pendingUploads.add(saved));
    },
    "camera:recording-start": (options) => capture().video.startVideoRecording(options),
    "camera:recording-stop": () => capture().video.stopVideoRecording(),
    "camera:recording-status": () => capture().video.videoRecordingStatus(),

    "capture:remove": async (request) => {
      const { camera, cloud } = requireServices();
      const { path, mayBeStored } = request ?? {};
      // An upload that the page has requested may wait for measurements that are being saved, and begin only now.
      if (mayBeStored) await camera.capture.sessions.changesMade();
      const remove = () => camera.capture.sessions.removeCapture(request);
      const result = await (path && mayBeStored ? cloud.pendingUploads.withdraw({ path }, remove) : remove());
      if (result.removed && path) await cloud.pendingUploads.remove({ path });
      return result;
    },
    "capture:save-measurements": (request) =>
      capture().measurements.saveCaptureMeasurements(request ?? { measurements: [] }),
  } satisfies Partial<Handlers>;
}
