/*
 * Connects the controls of the settings dialog to their handlers and fills the language list. It
 * holds no state of its own. Registration should run once, since the inline arrow listeners would
 * be added again by a second call and act twice per click.
 */
import { LANGUAGES } from "../../shared/constants.ts";
import { dom } from "../core/dom.ts";
import { openSupportMail } from "../core/outside-links.ts";
import { chooseDefaultSessionFolderFromUi, restoreDefaultSessionFolderFromUi } from "./default-folder.ts";
import { exportDiagnostics } from "./diagnostics-export.ts";
import { stopHandsFreeShortcutRecording } from "./hands-free.ts";
import { registerLocalDatabaseEvents } from "./local-database.ts";
import { renderRecordingQualityOptions } from "./recording-quality.ts";
import {
  forgetSettingsEdits,
  openProxySettingsFromCloudError,
  saveSettingsFromUi,
  showSettingsDialog,
  updateProxySettingsFieldState,
} from "./settings-dialog.ts";

export function registerSettingsEvents() {
  // Each option carries its own lang, so a screen reader can pronounce the language's name
  // properly.
  const languages = LANGUAGES.map(({ code, name }) => Object.assign(new Option(name, code), { lang: code }));
  dom.settingLanguage.replaceChildren(...languages);
  dom.openSettingsButton.addEventListener("click", showSettingsDialog);
  dom.cloudLoadProxySettingsButton.addEventListener("click", openProxySettingsFromCloudError);
  dom.settingSaveButton.addEventListener("click", () => void saveSettingsFromUi());
  dom.settingCancelButton.addEventListener("click", () => dom.settingsDialog.close());
  // The close event also follows Escape, so edits are forgotten then too, not just after Cancel.
  dom.settingsDialog.addEventListener("close", forgetSettingsEdits);
  dom.settingProxyMode.addEventListener("change", updateProxySettingsFieldState);
  dom.settingProxyClearPassword.addEventListener("change", updateProxySettingsFieldState);
  // The wrapper keeps the Event from being passed as the preset parameter.
  dom.settingVideoRecordingQuality.addEventListener("change", () => renderRecordingQualityOptions());
  dom.defaultSessionFolderChangeButton.addEventListener(
    "click",
    () => void chooseDefaultSessionFolderFromUi(),
  );
  dom.defaultSessionFolderRestoreButton.addEventListener("click", restoreDefaultSessionFolderFromUi);
  registerLocalDatabaseEvents();
  dom.technicalSupportEmailLink.addEventListener("click", (event) => {
    event.preventDefault();
    openSupportMail();
  });
  dom.exportDiagnosticsButton.addEventListener("click", () => void exportDiagnostics());
  // This listens on the window: once it loses focus, the awaited key press would go elsewhere.
  addEventListener("blur", stopHandsFreeShortcutRecording);
}
