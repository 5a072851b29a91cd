import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";

const capture = () => requireServices().camera.capture;

export function captureHandlers() {
  return {
    "camera:capture": async (request) => {
      const { camera, cloud } = requireServices();
      const photo = await camera.capture.photos.capturePhoto({
        finger: request?.finger || "L2",
        fingerSector: request?.fingerSector || "A",
        storageMode: request?.storageMode === "temporary" ? "temporary" : "session",
        triggerQualityAssessment: request?.triggerQualityAssessment ?? null,
        destination: request?.destination,
      });
      cloud.pendingUploads?.add(photo);
      return photo;
    },
    "camera:recording-start": (options) => capture().video.startVideoRecording(options),
    "camera:recording-stop": () => capture().video.stopVideoRecording(),
    "camera:recording-status": () => capture().video.videoRecordingStatus(),

    "capture:remove": (request) => capture().sessions.removeCapture(request),
    "capture:save-measurements": (request) =>
      capture().measurements.saveCaptureMeasurements(request ?? { measurements: [] }),
  } satisfies Partial<Handlers>;
}
