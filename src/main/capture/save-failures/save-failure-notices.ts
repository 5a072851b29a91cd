/*
 * Tells the user about photos and measurements that could not be saved, and about photos that were
 * moved or still wait. A save failure is classified, logged, shown and then wrapped in a new
 * error, which the caller has to throw itself. The texts are looked up anew for each notice in the
 * current language. The dialogs share one helper that swallows its own failures, so that a notice
 * cannot hide the error it reports.
 */
import { ExifTooLargeError } from "@quillon/framekit/exif";
import type { WaitingReason } from "../../cloud/pending-uploads.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { ExpectedUserError } from "../../foundation/expected-user-error.ts";
import { fillText, type MainTextKey, mainText, resolveLanguage } from "../../foundation/texts/index.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import { captureSaveErrorMessageKey, classifyCaptureSaveError } from "./capture-save-errors.ts";

const log = createLogger("camera-service");

type NoticesCamera = Pick<CaptureCamera, "app" | "mainWindow" | "settingsStore" | "localMode">;

/**
 * Reports a failed save in a modal dialog. Once the user has closed the dialog, each method resolves with the error
 * to throw, which has the dialog's message. Only a failure of unknown cause goes to the crash reporter.
 */
export class SaveFailureNotices {
  readonly #camera: NoticesCamera;

  constructor(camera: NoticesCamera) {
    this.#camera = camera;
  }

  async notifyCaptureSaveFailure(error: unknown, outputDirectory: string): Promise<Error> {
    const kind = classifyCaptureSaveError(error);
    // Logged before the dialog opens, so the entry exists even while the user has not answered
    // yet.
    log.error("Photo could not be saved", { kind, folder: outputDirectory, error: describeError(error) });
    const text = this.#texts();
    const message = text(captureSaveErrorMessageKey(kind));
    // The log keeps an empty directory as it is, while the dialog shows a substitute text in its
    // place.
    const folder = outputDirectory || text("captureSaveLocationUnknown");
    await this.#show("photo-save", {
      title: text("captureSaveErrorTitle"),
      message,
      detail: fillText(text("captureSaveLocationDetail"), { folder }),
      ok: text("commonOk"),
    });
    return saveError(message, error, kind !== "unknown");
  }

  async notifyMeasurementSaveFailure(error: unknown, path: string): Promise<Error> {
    const kind = classifyCaptureSaveError(error);
    log.error("Capture measurements could not be saved", { kind, path, error: describeError(error) });
    const text = this.#texts();
    // A photo without room for the metadata gets a message of its own and counts as expected, even
    // if its classification is "unknown".
    const isTooLarge = error instanceof ExifTooLargeError;
    const message = text(isTooLarge ? "measurementSaveTooLargeMessage" : "measurementSaveErrorMessage");
    await this.#show("measurement-save", {
      title: text("measurementSaveErrorTitle"),
      message,
      detail: fillText(text("measurementSaveErrorDetail"), { path }),
      ok: text("commonOk"),
    });
    return saveError(message, error, isTooLarge || kind !== "unknown");
  }

  /** For photos that were moved because their capillaroscopy no longer takes them. */
  async notifyRefusedPhotos(folders: string[]): Promise<void> {
    const text = this.#texts();
    const detail = this.#camera.localMode ? "refusedPhotosDetailLocal" : "refusedPhotosDetail";
    await this.#show("refused photo", {
      title: text("unsavedTitle"),
      message: text("refusedPhotosMessage"),
      detail: fillText(text(detail), { folder: folders.join("\n") }),
      ok: text("commonOk"),
    });
  }

  /** For photos of earlier examinations that are not stored yet. */
  async notifyWaitingPhotos(counts: ReadonlyMap<WaitingReason, number>): Promise<void> {
    const text = this.#texts();
    await this.#show("waiting photos", {
      title: text("unsavedTitle"),
      message: text("waitingPhotosMessage"),
      detail: [...counts].map(([reason, count]) => `${text(reason)}: ${count}`).join("\n"),
      ok: text("commonOk"),
    });
  }

  /**
   * Reads the settings on each call, so a changed language applies from the next dialog on.
   * Without a settings store, only the app's locale is passed on.
   */
  #texts(): (key: MainTextKey) => string {
    const { app, settingsStore } = this.#camera;
    const language = resolveLanguage(app.locale, settingsStore?.get().language);
    return (key) => mainText(language, key);
  }

  async #show(subject: string, dialog: { title: string; message: string; detail: string; ok: string }) {
    const { app, mainWindow } = this.#camera;
    // Without an open window the notice is skipped and the caller continues as if it had been
    // closed. A save failure has been logged by then and is still returned as an error.
    if (!mainWindow || mainWindow.closed) return;
    // The dialog has a single button, so index 0 serves below as both the default and the cancel
    // button.
    const { ok, ...texts } = dialog;
    try {
      await app.dialogs.message({
        ...texts,
        parent: mainWindow,
        type: "warning",
        buttons: [ok],
        defaultButton: 0,
        cancelButton: 0,
      });
    } catch (error) {
      // Only logged, because an exception here would replace the save error that the caller is
      // about to receive.
      log.warn(`Could not show ${subject} warning dialog`, describeError(error));
    }
  }
}

/**
 * The message is the text already shown, and the cause keeps the original error with its code,
 * such as ENOSPC.
 */
function saveError(message: string, cause: unknown, isExpected: boolean): Error {
  return isExpected ? new ExpectedUserError(message, null, { cause }) : new Error(message, { cause });
}
