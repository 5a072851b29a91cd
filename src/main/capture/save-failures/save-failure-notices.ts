import { ExifTooLargeError } from "@quillon/framekit/exif";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { fillText, type MainTextKey, mainText, resolveLanguage } from "../../foundation/texts/index.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import { captureSaveErrorMessageKey, classifyCaptureSaveError } from "./capture-save-errors.ts";

const log = createLogger("camera-service");

/** Reports a failed save in a modal dialog. */
export class SaveFailureNotices {
  readonly #camera: Pick<CaptureCamera, "app" | "mainWindow" | "settingsStore">;

  constructor(camera: Pick<CaptureCamera, "app" | "mainWindow" | "settingsStore">) {
    this.#camera = camera;
  }

  /** Resolves with the dialog's message once the user has closed the dialog. */
  async notifyCaptureSaveFailure(error: unknown, outputDirectory: string): Promise<string> {
    const kind = classifyCaptureSaveError(error);
    log.error("Photo could not be saved", { kind, folder: outputDirectory, error: describeError(error) });
    const text = this.#texts();
    const message = text(captureSaveErrorMessageKey(kind));
    const folder = outputDirectory || text("captureSaveLocationUnknown");
    await this.#show("photo", {
      title: text("captureSaveErrorTitle"),
      message,
      detail: fillText(text("captureSaveLocationDetail"), { folder }),
      ok: text("commonOk"),
    });
    return message;
  }

  async notifyMeasurementSaveFailure(error: unknown, path: string): Promise<string> {
    const kind = classifyCaptureSaveError(error);
    log.error("Capture measurements could not be saved", { kind, path, error: describeError(error) });
    const text = this.#texts();
    const message = text(
      error instanceof ExifTooLargeError ? "measurementSaveTooLargeMessage" : "measurementSaveErrorMessage",
    );
    await this.#show("measurement", {
      title: text("measurementSaveErrorTitle"),
      message,
      detail: fillText(text("measurementSaveErrorDetail"), { path }),
      ok: text("commonOk"),
    });
    return message;
  }

  #texts(): (key: MainTextKey) => string {
    const { app, settingsStore } = this.#camera;
    const language = resolveLanguage(app.locale, settingsStore?.get().language);
    return (key) => mainText(language, key);
  }

  async #show(subject: string, dialog: { title: string; message: string; detail: string; ok: string }) {
    const { app, mainWindow } = this.#camera;
    if (!mainWindow || mainWindow.closed) return;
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
      log.warn(`Could not show ${subject}-save warning dialog`, describeError(error));
    }
  }
}
