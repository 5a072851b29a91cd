/*
 * Fills the settings dialog from the stored settings and writes the edited values back. A save has
 * a fixed order: sectors and shortcuts are settled first, then the proxy goes out in its own
 * request, and one patch carries the remaining values. Each of the first steps can end the save
 * early, before anything later is stored. The proxyChangeSaved flag carries the outcome of the
 * proxy step to the failure message. The dialog closes only when the save resolves to true;
 * otherwise it stays open with the problems listed.
 */
import type { AppSettings, LanguageCode, ProxyMode, ProxySaveRequest } from "../../shared/contract/index.ts";
import { configuredVisibleSectors } from "../capture/sectors.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { emitPageEvent } from "../core/page-events.ts";
import { saveSettingsPatch } from "../core/settings.ts";
import { ALL_SECTORS, state } from "../core/state.ts";
import { isTranslatedVariant, translate } from "../core/translate.ts";
import { runUiAction } from "../core/utilities.ts";
import { openDialog, showErrorDialog } from "../dialogs/messages.ts";
import { defaultSessionFolderDraft, fillDefaultSessionFolderSetting } from "./default-folder.ts";
import {
  handsFreeShortcutsFromDialog,
  refusedShortcutsText,
  renderHandsFreeShortcutSettings,
  stopHandsFreeShortcutRecording,
} from "./hands-free.ts";
import { renderLocalDatabaseTools, saveStorageFolder } from "./local-database.ts";
import { qualityUnavailableText, refreshQualitySettingsStatus } from "./quality-status.ts";
import { renderRecordingQualitySettings, selectedRecordingPreset } from "./recording-quality.ts";

const SAVED_NOTE_MS = 1800;

/** Checkboxes that map directly to a setting. */
const CHECKBOXES = {
  settingAutoAdvance: "autoAdvancePhotos",
  settingPanoramicFirst: "autoAdvancePhotosFirstPanoramic",
  settingBestMomentCapture: "bestMomentCaptureEnabled",
  settingAcquisitionCoach: "acquisitionCoachEnabled",
  settingQualityEnabled: "qualityAssessmentEnabled",
} as const;
/**
 * Object.entries types its keys as plain strings. The cast restores the literal names, so that
 * dom[id] and state.settings[key] type-check in the loops below.
 */
const checkboxes = Object.entries(CHECKBOXES) as [
  keyof typeof CHECKBOXES,
  (typeof CHECKBOXES)[keyof typeof CHECKBOXES],
][];

/**
 * Builds one checkbox for each sector. The sector name is stored as the box's value, which
 * sectorsFromDialog reads back when saving.
 */
function renderSectorBoxes() {
  const configured = configuredVisibleSectors();
  // Replacing the children discards the boxes of an earlier render, so reopening neither
  // duplicates them nor keeps unsaved ticks.
  dom.settingSectors.replaceChildren(
    ...ALL_SECTORS.map((sector) => {
      const label = document.createElement("label");
      label.className = "check";
      const box = Object.assign(document.createElement("input"), {
        type: "checkbox",
        value: sector,
        checked: configured.includes(sector),
      });
      const caption = document.createElement("span");
      caption.textContent = translate(`settingSector${sector}`);
      label.append(box, caption);
      return label;
    }),
  );
}

/** Shows the fields that the chosen proxy mode uses. */
export function updateProxySettingsFieldState() {
  // With "system" both flags are false: the address fields are hidden, but the credentials stay
  // available. "manual" shows both groups and "direct" hides both.
  const manual = dom.settingProxyMode.value === "manual";
  const direct = dom.settingProxyMode.value === "direct";
  dom.settingProxyManualFields.classList.toggle("hidden", !manual);
  dom.settingProxyUrl.disabled = !manual;
  dom.settingProxyBypassRules.disabled = !manual;
  dom.settingProxyCredentialFields.classList.toggle("hidden", direct);
  dom.settingProxyUsername.disabled = direct;
  dom.settingProxyPassword.disabled = direct || dom.settingProxyClearPassword.checked;
  // Offered only when a password is stored, since there is nothing to clear otherwise. Ticking it
  // locks the password input.
  dom.settingProxyClearPassword.disabled = direct || !state.settings.proxyPasswordConfigured;
}

function renderProxySettings() {
  const { proxyMode, proxyUrl, proxyBypassRules, proxyUsername, proxyPasswordConfigured } = state.settings;
  dom.settingProxyMode.value = proxyMode || "system";
  dom.settingProxyUrl.value = proxyUrl ?? "";
  dom.settingProxyBypassRules.value = proxyBypassRules ?? "";
  dom.settingProxyUsername.value = proxyUsername ?? "";
  // The stored password is never shown. Only the placeholder tells whether there is one.
  dom.settingProxyPassword.value = "";
  dom.settingProxyPassword.placeholder = translate(
    proxyPasswordConfigured ? "proxyPasswordKeepPlaceholder" : "proxyPasswordEmptyPlaceholder",
  );
  dom.settingProxyClearPassword.checked = false;
  dom.proxySettingsStatus.textContent = "";
  // Must come last, because it reads the mode and the checkbox that were set above.
  updateProxySettingsFieldState();
}

/**
 * Runs on opening and again after a save that reported problems. The quality preset and the
 * quality status are not awaited, so they may appear slightly after the rest.
 */
function renderSettingsDialog() {
  void renderRecordingQualitySettings();
  for (const [id, key] of checkboxes) dom[id].checked = state.settings[key];
  dom.settingCaptureReview.value = String(state.settings.captureReviewSeconds);
  void refreshQualitySettingsStatus();
  dom.settingLanguage.value = state.settings.language;
  renderProxySettings();
  fillDefaultSessionFolderSetting();
  renderLocalDatabaseTools();
  renderHandsFreeShortcutSettings();
  renderSectorBoxes();
}

export function showSettingsDialog() {
  // Rendering again would overwrite the edits in a dialog that is already open.
  if (dom.settingsDialog.open) return;
  renderSettingsDialog();
  dom.diagnosticsExportStatus.textContent = "";
  openDialog(dom.settingsDialog);
}

/**
 * Also works when the dialog is already open: showSettingsDialog then returns at once, and the
 * proxy section is still expanded and focused.
 */
export function openProxySettingsFromCloudError() {
  showSettingsDialog();
  dom.advancedSettings.open = true;
  dom.settingProxyMode.focus();
}

function showPanoramicWarning() {
  showErrorDialog(translate("settingsDialogTitle"), translate("abcdWarning"));
}

/** Warns that panoramic photos are never analysed, and asks for confirmation. */
async function confirmPanoramicSector(): Promise<boolean> {
  showPanoramicWarning();
  const message = [
    translate("abcdConfirmTitle"),
    "",
    translate("abcdConfirmHeader"),
    translate("abcdConfirmText"),
  ].join("\n");
  return unwrapResult(
    await OrbelleDesktopAPI.showConfirmDialog({ title: translate("sectorLabelABCD"), message }),
  );
}

/**
 * Asks for confirmation only when ABCD is ticked now but was not configured before. If the user
 * declines, ABCD is dropped and the other ticked sectors are still saved.
 */
async function sectorsFromDialog(): Promise<string[]> {
  const ticked = [...dom.settingSectors.querySelectorAll("input")].filter((box) => box.checked);
  const sectors = ticked.map((box) => box.value);
  const isNew = sectors.includes("ABCD") && !configuredVisibleSectors().includes("ABCD");
  return isNew && !(await confirmPanoramicSector()) ? sectors.filter((sector) => sector !== "ABCD") : sectors;
}

/**
 * Error codes that can be traced to one input, which then gets the focus. Any other code only
 * shows its message.
 */
const PROXY_ERROR_FIELDS = {
  PROXY_URL_REQUIRED: "settingProxyUrl",
  PROXY_URL_INVALID: "settingProxyUrl",
  PROXY_USERNAME_REQUIRED: "settingProxyUsername",
  PROXY_PASSWORD_REQUIRED: "settingProxyPassword",
} as const;

/** Saves the proxy settings. Resolves to null after showing an error. */
async function saveProxy(): Promise<{ changed: boolean } | null> {
  const request: ProxySaveRequest = {
    mode: dom.settingProxyMode.value as ProxyMode,
    url: dom.settingProxyUrl.value,
    username: dom.settingProxyUsername.value,
    bypassRules: dom.settingProxyBypassRules.value,
    clearPassword: dom.settingProxyClearPassword.checked,
  };
  // An empty input leaves the password out of the request, so a user who did not touch the field
  // does not submit a blank one.
  if (dom.settingProxyPassword.value) request.password = dom.settingProxyPassword.value;
  try {
    const { settings, changed } = unwrapResult(await OrbelleDesktopAPI.saveProxySettings(request));
    // The reply replaces all settings in the state, so the later steps of the save work with what
    // was returned here.
    state.settings = settings;
    dom.settingProxyPassword.value = "";
    dom.proxySettingsStatus.textContent = changed ? translate("proxySettingsApplied") : "";
    return { changed };
  } catch (error) {
    const message = mapFriendlyApiError(error);
    dom.proxySettingsStatus.textContent = message;
    // The lookup ignores case: "proxy_url_invalid" becomes PROXY_URL_INVALID and selects
    // settingProxyUrl. An error object without a code gives "UNDEFINED", which matches no field.
    const code = String((error as { code?: unknown }).code).toUpperCase();
    if (Object.hasOwn(PROXY_ERROR_FIELDS, code)) {
      // The field is in the advanced section, which may be collapsed.
      dom.advancedSettings.open = true;
      const field = dom[PROXY_ERROR_FIELDS[code as keyof typeof PROXY_ERROR_FIELDS]];
      field.focus();
      field.select();
    }
    showErrorDialog(translate("settingsDialogTitle"), message);
    return null;
  }
}

/**
 * Kept outside the save function because the failure message is built after that function has
 * thrown. Each attempt resets it first.
 */
let proxyChangeSaved = false;

/** True when everything is saved and the dialog may close. */
async function saveSettingsFromDialog(): Promise<boolean> {
  proxyChangeSaved = false;
  // Read first, because saving the proxy triggers a settings-changed event.
  const language = dom.settingLanguage.value as LanguageCode;
  const sectorsToShow = await sectorsFromDialog();
  const handsFreeShortcuts = handsFreeShortcutsFromDialog();
  // Ends the save before the proxy request, so nothing has been stored yet.
  if (!handsFreeShortcuts) return false;
  const proxy = await saveProxy();
  // saveProxy has already shown the error, and the dialog stays open for a correction.
  if (!proxy) return false;
  proxyChangeSaved = proxy.changed;
  if (proxy.changed) await emitPageEvent("proxyChanged");

  // A review time that is not a number becomes 0: Number("abc") is NaN, and NaN || 0 gives 0.
  const patch: Partial<AppSettings> = {
    videoRecordingQualityPreset: selectedRecordingPreset(),
    captureReviewSeconds: Number(dom.settingCaptureReview.value) || 0,
    handsFreeShortcuts,
    language,
    sectorsToShow,
    defaultSessionFolder: defaultSessionFolderDraft,
  };
  for (const [id, key] of checkboxes) patch[key] = dom[id].checked;
  // A false result does not stop the save. It adds a message to the problems below and holds back
  // the change of storage folder.
  const isOnDisk = await saveSettingsPatch(patch);
  // This toggle lies outside the values rendered by the dialog, so it has to be brought in line
  // with the new setting here.
  dom.autoAdvanceToggle.checked = state.settings.autoAdvancePhotos;

  const quality = await refreshQualitySettingsStatus();
  await emitPageEvent("settingsSaved");
  // The warning stays open after the save, which may have changed the language.
  const isWarningOpen = isTranslatedVariant(dom.errorDialogMessage.textContent, "abcdWarning");
  // Showing the warning again redraws it with the current translation. The check of the text
  // prevents a different open error from being replaced.
  if (dom.errorDialog.open && isWarningOpen) showPanoramicWarning();
  const notSaved = [isOnDisk ? "" : translate("settingsNotOnDisk"), refusedShortcutsText(handsFreeShortcuts)];
  const problems = notSaved.filter(Boolean);
  // Decided before the quality check below adds its message. Unavailable quality assessment does
  // not mean that saving failed, so the note and that message can both appear.
  if (problems.length === 0) showSettingsSavedToast();
  // A restart would lose settings that are not on the disk.
  if (isOnDisk) await saveStorageFolder();
  // An assessment that is still initializing is not reported, since it may yet become active.
  if (state.settings.qualityAssessmentEnabled && quality && !quality.active && !quality.initializing)
    problems.push(qualityUnavailableText(quality.reason || translate("qualityUnknown")));
  if (problems.length === 0) return true;
  // The dialog stays open, so re-render it with the stored values in the new language.
  renderSettingsDialog();
  showErrorDialog(translate("settingsDialogTitle"), problems.join("\n\n"));
  return false;
}

export async function saveSettingsFromUi() {
  const result = await runUiAction(saveSettingsFromDialog, {
    buttons: [dom.settingSaveButton, dom.settingCancelButton],
    title: translate("settingsSaveFailedTitle"),
    // The proxy is saved first. If that succeeded, "nothing was changed" would be wrong.
    get message() {
      // A getter, so the flag is read when the message is requested. A plain property would be
      // evaluated before the save has even started.
      return translate(proxyChangeSaved ? "settingsOnlyProxySavedMessage" : "settingsSaveFailedMessage");
    },
  });
  // The ok flag alone is not enough: a save that ended early or found problems also completes
  // normally, but with false.
  if (result.ok && result.value) dom.settingsDialog.close();
}

let savedNoteTimer: ReturnType<typeof setTimeout> | undefined;

function showSettingsSavedToast() {
  // A second save within 1.8 seconds replaces the note and starts its time anew, instead of
  // stacking another one.
  clearTimeout(savedNoteTimer);
  document.querySelector(".settings-saved-toast")?.remove();
  const note = document.createElement("div");
  note.className = "settings-saved-toast";
  note.role = "status";
  // A popover is displayed above a modal dialog.
  note.popover = "manual";
  note.textContent = translate("settingsSaved");
  document.body.append(note);
  // Must follow the append, because showPopover throws for an element that is not in the document.
  note.showPopover();
  savedNoteTimer = setTimeout(() => note.remove(), SAVED_NOTE_MS);
}

/** Runs whenever the dialog closes: stops shortcut recording and clears the typed password. */
export function forgetSettingsEdits() {
  stopHandsFreeShortcutRecording();
  dom.settingProxyPassword.value = "";
}
