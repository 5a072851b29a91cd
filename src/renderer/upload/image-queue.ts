// Uploads the photos of a session folder into a new submission, several at a time and with retries.
import { uploadRetryDelayMilliseconds } from "../../shared/upload-retry-policy.ts";
import { capturePosition, isTimeout, uploadCapture } from "../capture/capture-upload.ts";
import { captureIsVideo } from "../capture/captured-media.ts";
import { renderCaptures } from "../capture/gallery.ts";
import { mapFriendlyApiError } from "../core/errors.ts";
import { type PageCapture, state } from "../core/state.ts";
import { localModeText } from "../core/translate.ts";
import { isRetryableUploadError, sleep } from "../core/utilities.ts";
import { setUploadProgress, setUploadStatus } from "./status.ts";

const INITIAL_UPLOAD_CONCURRENCY = 3;
const INITIAL_UPLOAD_MAX_RETRIES = 3;

export const sessionPhotos = () => state.captures.filter((capture) => !captureIsVideo(capture));
export const failedPhotos = () => state.captures.filter(({ uploadStatus }) => uploadStatus === "failed");

async function uploadInitialCaptureWithRetries(capture: PageCapture) {
  for (let attempt = 0; ; attempt++) {
    try {
      return await uploadCapture(capture);
    } catch (error) {
      if (attempt === INITIAL_UPLOAD_MAX_RETRIES || !isRetryableUploadError(error)) throw error;
      await sleep(uploadRetryDelayMilliseconds(error, attempt));
    }
  }
}

/**
 * Never rejects: each capture ends as "uploaded", or as "failed" with an `uploadError`. The dialog is locked meanwhile.
 * If the retries of a photo end with a timeout, the photos that are still waiting are not sent.
 */
export async function uploadInitialCaptures(captures: readonly PageCapture[]) {
  const waiting = captures.values();
  let done = 0;
  let timeout: unknown;
  const work = async () => {
    for (const capture of waiting) {
      Object.assign(capture, { uploadStatus: "uploading", uploadError: null });
      renderCaptures();
      const upload = timeout ? Promise.reject(timeout) : uploadInitialCaptureWithRetries(capture);
      await upload.catch((error) => {
        if (isTimeout(error)) timeout = error;
        Object.assign(capture, { uploadStatus: "failed", uploadError: mapFriendlyApiError(error) });
      });
      renderCaptures();
      setUploadProgress(++done, captures.length);
    }
  };
  setUploadProgress(0, captures.length);
  await Promise.all(Array.from({ length: INITIAL_UPLOAD_CONCURRENCY }, work));
}

function formatInitialUploadFailure(capture: PageCapture): string {
  const { imageType, quadrant } = capturePosition(capture);
  const position = quadrant === "NONE" ? imageType : `${imageType}, ${quadrant}`;
  return `- ${capture.fileName} (${position}): ${capture.uploadError}`;
}

export function reportInitialUploadFailures(failures: readonly PageCapture[]) {
  const title = localModeText("uploadPartialFailureTitle");
  const params = { count: failures.length, folder: state.sessionPath };
  const summary = localModeText("uploadPartialFailureMessage", "", params);
  const details = failures.map(formatInitialUploadFailure).join("\n");
  setUploadStatus(`${title}: ${summary}\n\n${details}`, "warning");
}
