/*
 * Holds the English wording for dialogs, buttons, file pickers and status lines, and derives from
 * it the type that other languages are checked against. The object is the source of truth for the
 * key set: `MainTexts` is computed from its keys, so a change to the keys here changes what a
 * translation must supply. Two kinds of variable text meet in the strings. Support contacts are
 * inserted by template literals once, when the module is evaluated, while names in single braces
 * such as `{app}` remain literal characters in the value and have to be replaced before the text
 * is displayed.
 */
import { supportAddress, supportLink } from "./support.ts";

/**
 * Left without a type annotation because `MainTexts` is derived from this object; annotating it
 * with that type would be circular. Brace names are part of the contract with whoever fills them
 * in: `updateMessage` needs both `{latestVersion}` and `{currentVersion}`, and renaming one here
 * changes no type, so the compiler stays silent. Only backtick strings with `${...}` are filled by
 * JavaScript itself. Several keys come in pairs where the `Local` suffix selects wording for the
 * local database instead of an upload, for example `unsavedMessage` and `unsavedMessageLocal`, so
 * edits to one usually concern the other. `\n\n` separates paragraphs inside a single string.
 */
export const en = {
  commonOk: "OK",
  commonCancel: "Cancel",
  commonConfirm: "Confirm",
  commonWarning: "Warning",
  commonUnexpectedError: "An unexpected error occurred.",
  conflictTitle: "Potential Camera Conflict",
  conflictMessage: "A potentially conflicting camera application is running: {app}.",
  conflictDetail: "Please close {app} to avoid camera-access conflicts while capturing photos.",
  mediaFeaturePackTitle: "Windows Media Feature Pack Required",
  mediaFeaturePackMessage: "Windows camera capture components are missing.",
  mediaFeaturePackDetail:
    "On Windows N or KN, install Microsoft Media Feature Pack from Settings > Apps > Optional features. Then restart Windows and reopen Orbelle. If this is not an N or KN edition, contact your IT administrator because Windows media components may be damaged.\n\nMissing components: {components}",
  mediaFeaturePackOpenSettings: "Open Optional Features",
  mediaFeaturePackContinue: "Continue",
  appleSiliconTitle: "Apple Silicon Version Available",
  appleSiliconMessage:
    "This Mac has an Apple Silicon processor, but you are running the Intel version of Orbelle through Rosetta.",
  appleSiliconDetail:
    "Rosetta translation makes the application noticeably slower. Download the Apple Silicon version of Orbelle for the best performance.",
  appleSiliconDownload: "Download Apple Silicon Version",
  appleSiliconContinue: "Continue",
  unsavedTitle: "Photos Not Stored",
  unsavedMessage: "This session has photos that have not been uploaded.",
  unsavedMessageLocal: "This session has photos that have not been saved to the local database.",
  unsavedDetail:
    "The photos already taken remain in the session folder. You can upload them now, open that folder, or exit and upload them later if needed.",
  unsavedDetailLocal:
    "The photos already taken remain in the session folder. You can save them to the local database now, open that folder, or exit and save them later if needed.",
  unsavedUploadCaptures: "Upload Captures",
  unsavedUploadCapturesLocal: "Save Captures",
  unsavedOpenSessionFolder: "Open Session Folder",
  unsavedExitWithoutSaving: "Exit And Upload Later",
  unsavedExitWithoutSavingLocal: "Exit And Save Later",
  unsavedTemporaryDetail:
    "They stay on this computer. The program stores them after its next start, once you are signed in.",
  refusedPhotosMessage:
    "Some photos of an earlier examination could not be stored. Their capillaroscopy no longer exists or does not accept them.",
  refusedPhotosDetail:
    "The photos are now in this folder:\n{folder}\n\nTo upload them as a new capillaroscopy, choose “Open Existing Session”.",
  refusedPhotosDetailLocal: "The photos are now in this folder:\n{folder}",
  waitingPhotosMessage: "Some photos of earlier examinations are not stored yet. They stay on this computer.",
  waitingForSignIn: "Waiting until you log in",
  waitingForServer: "Waiting for the server; the program keeps trying",
  waitingForPermission: "Your account may not store them",
  waitingForQuota: "The storage limit is reached",
  waitingForSpace: "The drive that stores the photos is full; the program keeps trying",
  waitingForAcceptance: "The server does not accept them at the moment",
  waitingElsewhere: "Taken for another cloud or storage folder",
  otherUserMessage: "The web application logged in another user, so Orbelle has logged out.",
  otherUserDetail: "Log in again with the account that is to receive your photos.",
  openExistingSessionFolderTitle: "Open Existing Session Folder",
  chooseDefaultSessionFolderTitle: "Choose Default Session Folder",
  calibrationPickImageTitle: "Select Calibration Image",
  calibrationPickImagesFilter: "Images",
  diagnosticsSaveTitle: "Save Technical Support Report",
  diagnosticsJsonFilter: "Technical support report",
  localBackupTitle: "Back Up Local Database",
  localBackupFilter: "Database archive (tar.gz)",
  localBackupMissingTitle: "Photos Missing",
  localBackupMissingMessage: "Missing photos: {count}",
  localBackupMissingDetail:
    "The database lists these photos, but their files are not in the storage folder. If the files are on another drive or in a backup, bring them back first. A backup without them replaces an earlier one of the same name.",
  localBackupMissingButton: "Back Up Without Them",
  localRestoreTitle: "Restore Local Database Backup",
  localDatabaseChooseDataDirTitle: "Choose Local Storage Folder",
  localRestoreConfirmTitle: "Restore Local Database?",
  localRestoreConfirmMessage: "Restoring this backup will replace the current local database.",
  localRestoreConfirmDetail: "The local service will stop during restore and restart afterwards.",
  localRestoreConfirmButton: "Restore",
  localRestoreCodeTitle: "Unknown Code in the Backup",
  localRestoreCodeMessage: "The backup contains program code that the current database does not have.",
  localRestoreCodeDetail:
    "This is normal if another version of the program wrote the backup. Otherwise somebody may have changed the file: the code could then read or change all records. Restore the backup only if you know where it comes from.",
  localRestoreRecoveryTitle: "Database Recovery Requires a Restart",
  localRestoreRecoveryMessage:
    "The database restore failed and the local application service could not restart.",
  localRestoreRecoveryDetail:
    "Orbelle cannot safely continue in local mode. Restart the program to retry startup, or close it and contact support if the problem continues.",
  localRestoreRecoveryRestart: "Restart Program",
  localRestoreRecoveryClose: "Close Program",
  localArchiveDamaged: "The backup file is damaged or incomplete. Nothing was changed.",
  localDiskFull: "The drive is full. Free some space and try again.",
  localDatabaseKept:
    "Your records are still in {dataDir}. Any other storage folder would start with an empty database.",
  localDatabaseMissing:
    "The database was not found in {dataDir}. If the folder is on an external or network drive, connect the drive and retry. Otherwise, choose the folder that contains the database. An empty folder gets a new database.",
  localDatabaseReplaced:
    "{dataDir} contains a different database than before. If the folder is on an external or network drive, connect the drive and retry. To use this database from now on, choose the folder again.",
  localPhotosMissing:
    "The folder “files” with the photos is missing from {dataDir}. Put the folder back and retry. To continue without these photos, choose the same storage folder again.",
  startupErrorTitle: "Orbelle Startup Error",
  startupErrorLocalMessage: `The local services could not start. Please retry. If the problem persists, contact ${supportAddress}.`,
  localStackErrorTitle: "Local services could not start",
  localStackErrorMessage: `Please retry. If the problem persists, contact ${supportAddress}.`,
  localStackChangeDatabaseFolderButton: "Change Storage Folder",
  localStackRetryButton: "Retry Startup",
  localStackOpeningButton: "Opening...",
  localStackRestartingButton: "Restarting...",
  localStackContactText: `If the problem persists, contact us at ${supportLink}`,
  localApiCrashedTitle: "Local services stopped unexpectedly",
  localApiCrashedMessage: "The application backend has stopped working. Please restart the program.",
  localApiCrashedRestartButton: "Restart Program",
  localApiCrashedRestartingButton: "Restarting...",
  databaseLockTitle: "Database In Use",
  databaseLockSameMachineMessage:
    "Another instance of this application is already using this database directory.",
  databaseLockSameMachineDetail:
    "Database: {dataDir}\n\nOnly one instance can use a local database at a time. Please close the other instance and try again.",
  databaseLockStaleTitle: "Previous Session Detected",
  databaseLockStaleMessage: "A previous session may not have shut down cleanly.",
  databaseLockStaleDetail:
    "Database: {dataDir}\n\nContinuing is usually safe, but ensure no other instance is using this database.",
  databaseLockForeignTitle: "Database In Use by Another Computer",
  databaseLockForeignMessage: "This database directory appears to be in use by another computer.",
  databaseLockForeignDetail:
    "Database: {dataDir}\nComputer: {hostname}\nLast activity: {timestamp}\n\nStarting may corrupt the database. Continue anyway?",
  databaseLockQuit: "Quit",
  databaseLockContinue: "Continue",
  privateWorkspaceName: "Your private workspace",
  privateWorkspaceDescription: "Your personal workspace",
  dinoDriverSetupTitle: "Dino-Lite Setup Required",
  dinoDriverSetupMessage:
    "The selected Dino-Lite camera is visible to Windows, but the Dino-Lite integration cannot access it.",
  dinoDriverSetupDetail:
    "Install Dino-Capture first so Windows uses the Dino-Lite driver. You can continue without automatic magnification, calibration, LEDs, and Microtouch.",
  dinoDriverSetupDetailDotNet35:
    "The Dino-Lite integration requires the .NET Framework 3.5 feature to load the DNX component. Enable .NET Framework 3.5 in Windows Features (or install it from the Microsoft website), then restart the application. You can continue without automatic magnification, calibration, LEDs, and Microtouch.",
  dinoDriverSetupDetailBoth:
    "Install Dino-Capture so Windows uses the Dino-Lite driver, and enable the .NET Framework 3.5 feature. Restart the application afterwards. You can continue without automatic magnification, calibration, LEDs, and Microtouch.",
  dinoDriverSetupOpenDinoCapture: "Open Dino-Lite Downloads",
  dinoDriverSetupOpenDotNet35: "Open .NET Framework 3.5 Setup Guide",
  captureSaveErrorTitle: "Photo Could Not Be Saved",
  captureSaveDiskFullMessage:
    "The destination drive is full or its storage quota has been reached. Free some space and take the photo again.",
  captureSavePermissionDeniedMessage:
    "Orbelle does not have permission to write to the save folder. Check the folder permissions and take the photo again.",
  captureSaveDestinationUnavailableMessage:
    "The save folder no longer exists or cannot be reached. Make the folder or drive available and take the photo again.",
  captureSavePathTooLongMessage:
    "The save path is too long for the operating system. Use a shorter folder path and take the photo again.",
  captureSaveResourceLimitMessage:
    "The system has too many files open. Close unused applications or restart Orbelle, then take the photo again.",
  captureSaveDeviceUnavailableMessage:
    "The destination drive is disconnected, busy, or not responding. Reconnect it or wait until it is available, then take the photo again.",
  captureSaveNetworkUnavailableMessage:
    "The network save location is unavailable. Restore the network connection and take the photo again.",
  captureSaveUnknownMessage:
    "An unexpected error occurred while preparing or writing the photo. Check that the save location is available and writable, then try again.",
  captureSaveLocationDetail: "No photo was saved.\n\nSave location: {folder}",
  captureSaveLocationUnknown: "Unavailable",
  measurementSaveErrorTitle: "Measurements Could Not Be Saved",
  measurementSaveErrorMessage:
    "The measurement changes could not be written to the photo. Check that the file and its folder are available and writable, then try again.",
  measurementSaveTooLargeMessage:
    "The photo has no room for this many measurements. Delete some of them, then try again.",
  measurementSaveErrorDetail: "The original photo remains unchanged.\n\nPhoto: {path}",
  splashStarting: "Starting",
  updateTitle: "Update Available",
  updateMessage: "Orbelle {latestVersion} is available (current version: {currentVersion}).",
  updateDetail: "Choose whether to download now, be reminded later, or skip this specific version.",
  updateDownload: "Download",
  updateRemindLater: "Remind Me Later",
  updateSkipVersion: "Skip This Version",
  loginCallbackSuccess: "Sign in successful",
  loginCallbackSuccessDetail: "You may close this window and return to the application.",
  loginCallbackFailed: "Sign in failed",
  loginCallbackFailedDetail: "Please close this window and try again from the application.",
  dinoRestartRequiredTitle: "Dino-Lite Restart Required",
  dinoRestartRequiredMessage: "A Dino-Lite device has been connected while the application was running.",
  dinoRestartRequiredDetail:
    "A restart is required for magnification reading, calibration, and device controls to work correctly. You can continue without these features and restart later.",
  dinoRestartNow: "Restart Now",
  dinoRestartIgnore: "Ignore",
};

/**
 * Turns the keys of `en` into a required set while widening each value to `string`, so a
 * translation may hold different words but not different keys. An object literal annotated with
 * this type fails type checking if it lacks a key, say `updateTitle`, and also if it has a key
 * that `en` does not. The check stops at the keys: an empty string, or a text whose `{folder}` was
 * dropped or misspelled, still passes. `Readonly` blocks assignment to properties at compile time
 * only; it does not freeze the object at run time.
 */
export type MainTexts = Readonly<Record<keyof typeof en, string>>;
