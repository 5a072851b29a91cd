import type { MainTexts } from "./en.ts";
import { supportAddress, supportLink } from "./support.ts";

export const de: MainTexts = {
  commonOk: "OK",
  commonCancel: "Abbrechen",
  commonConfirm: "Bestätigen",
  commonWarning: "Warnung",
  commonUnexpectedError: "Ein unerwarteter Fehler ist aufgetreten.",
  conflictTitle: "Möglicher Kamerakonflikt",
  conflictMessage: "Ein Kameraprogramm läuft, das stören könnte: {app}.",
  conflictDetail: "Bitte schließen Sie {app}, damit die Kamera beim Fotografieren frei ist.",
  mediaFeaturePackTitle: "Windows Media Feature Pack erforderlich",
  mediaFeaturePackMessage: "Windows-Komponenten für die Kameraaufnahme fehlen.",
  mediaFeaturePackDetail:
    "Installieren Sie unter Windows N oder KN das Microsoft Media Feature Pack über Einstellungen > Apps > Optionale Features. Starten Sie danach Windows neu und öffnen Sie Orbelle wieder. Wenn dies keine N- oder KN-Edition ist, wenden Sie sich an Ihre IT-Abteilung, denn möglicherweise sind Windows-Medienkomponenten beschädigt.\n\nFehlende Komponenten: {components}",
  mediaFeaturePackOpenSettings: "Optionale Features öffnen",
  mediaFeaturePackContinue: "Fortfahren",
  appleSiliconTitle: "Version für Apple-Chips verfügbar",
  appleSiliconMessage:
    "Dieser Mac hat einen Apple-Chip, aber Sie verwenden die Intel-Version von Orbelle über Rosetta.",
  appleSiliconDetail:
    "Die Übersetzung durch Rosetta macht das Programm spürbar langsamer. Laden Sie für die beste Leistung die Orbelle-Version für Apple-Chips.",
  appleSiliconDownload: "Version für Apple-Chips laden",
  appleSiliconContinue: "Fortfahren",
  unsavedTitle: "Fotos nicht gesichert",
  unsavedMessage: "Diese Sitzung enthält Fotos, die noch nicht hochgeladen wurden.",
  unsavedMessageLocal:
    "Diese Sitzung enthält Fotos, die noch nicht in der lokalen Datenbank gespeichert wurden.",
  unsavedDetail:
    "Die aufgenommenen Fotos bleiben im Sitzungsordner. Sie können sie jetzt hochladen, den Ordner öffnen oder das Programm beenden und sie bei Bedarf später hochladen.",
  unsavedDetailLocal:
    "Die aufgenommenen Fotos bleiben im Sitzungsordner. Sie können sie jetzt in der lokalen Datenbank speichern, den Ordner öffnen oder das Programm beenden und sie bei Bedarf später speichern.",
  unsavedUploadCaptures: "Aufnahmen hochladen",
  unsavedUploadCapturesLocal: "Aufnahmen speichern",
  unsavedOpenSessionFolder: "Sitzungsordner öffnen",
  unsavedExitWithoutSaving: "Beenden und später hochladen",
  unsavedExitWithoutSavingLocal: "Beenden und später speichern",
  unsavedTemporaryDetail:
    "Sie bleiben auf diesem Computer. Das Programm sichert sie nach dem nächsten Start, sobald Sie angemeldet sind.",
  refusedPhotosMessage:
    "Einige Fotos einer früheren Untersuchung konnten nicht gesichert werden. Die zugehörige Kapillaroskopie existiert nicht mehr oder nimmt sie nicht an.",
  refusedPhotosDetail:
    "Die Fotos liegen jetzt in diesem Ordner:\n{folder}\n\nUm sie als neue Kapillaroskopie hochzuladen, wählen Sie „Vorhandene Sitzung öffnen“.",
  refusedPhotosDetailLocal: "Die Fotos liegen jetzt in diesem Ordner:\n{folder}",
  waitingPhotosMessage:
    "Einige Fotos früherer Untersuchungen sind noch nicht gesichert. Sie bleiben auf diesem Computer.",
  waitingForSignIn: "Warten auf Ihre Anmeldung",
  waitingForServer: "Warten auf den Server; das Programm versucht es weiter",
  waitingForPermission: "Ihr Konto darf sie nicht sichern",
  waitingForQuota: "Das Speicherlimit ist erreicht",
  waitingForSpace: "Das Laufwerk für die Fotos ist voll; das Programm versucht es weiter",
  waitingForAcceptance: "Der Server nimmt sie zurzeit nicht an",
  waitingElsewhere: "Für eine andere Cloud oder einen anderen Speicherordner aufgenommen",
  otherUserMessage:
    "Die Webanwendung hat einen anderen Benutzer angemeldet. Orbelle hat sich deshalb abgemeldet.",
  otherUserDetail: "Melden Sie sich noch einmal mit dem Konto an, das Ihre Fotos erhalten soll.",
  openExistingSessionFolderTitle: "Vorhandenen Sitzungsordner öffnen",
  chooseDefaultSessionFolderTitle: "Standardordner für Sitzungen wählen",
  calibrationPickImageTitle: "Kalibrierbild wählen",
  calibrationPickImagesFilter: "Bilder",
  diagnosticsSaveTitle: "Technischen Supportbericht speichern",
  diagnosticsJsonFilter: "Technischer Supportbericht",
  localBackupTitle: "Lokale Datenbank sichern",
  localBackupFilter: "Datenbankarchiv (tar.gz)",
  localBackupMissingTitle: "Fotos fehlen",
  localBackupMissingMessage: "Fehlende Fotos: {count}",
  localBackupMissingDetail:
    "Diese Fotos stehen in der Datenbank, aber ihre Dateien fehlen im Speicherordner. Wenn die Dateien auf einem anderen Laufwerk oder in einer Sicherung liegen, holen Sie sie zuerst zurück. Eine Sicherung ohne sie ersetzt eine frühere mit demselben Namen.",
  localBackupMissingButton: "Ohne sie sichern",
  localRestoreTitle: "Sicherung der lokalen Datenbank wiederherstellen",
  localDatabaseChooseDataDirTitle: "Lokalen Speicherordner wählen",
  localRestoreConfirmTitle: "Lokale Datenbank wiederherstellen?",
  localRestoreConfirmMessage: "Diese Sicherung ersetzt die aktuelle lokale Datenbank.",
  localRestoreConfirmDetail:
    "Der lokale Dienst wird während der Wiederherstellung angehalten und danach neu gestartet.",
  localRestoreConfirmButton: "Wiederherstellen",
  localRestoreCodeTitle: "Unbekannter Code in der Sicherung",
  localRestoreCodeMessage: "Die Sicherung enthält Programmcode, den die aktuelle Datenbank nicht hat.",
  localRestoreCodeDetail:
    "Das ist normal, wenn eine andere Version des Programms die Sicherung geschrieben hat. Sonst hat vielleicht jemand die Datei verändert: Der Code könnte dann alle Daten lesen oder ändern. Stellen Sie die Sicherung nur wieder her, wenn Sie ihre Herkunft kennen.",
  localRestoreRecoveryTitle: "Datenbank erfordert einen Neustart",
  localRestoreRecoveryMessage:
    "Die Wiederherstellung der Datenbank ist fehlgeschlagen und der lokale Dienst konnte nicht neu starten.",
  localRestoreRecoveryDetail:
    "Orbelle kann im lokalen Modus nicht sicher weiterarbeiten. Starten Sie das Programm neu, um es erneut zu versuchen, oder schließen Sie es und wenden Sie sich an den Support, wenn das Problem bestehen bleibt.",
  localRestoreRecoveryRestart: "Programm neu starten",
  localRestoreRecoveryClose: "Programm schließen",
  localArchiveDamaged: "Die Sicherungsdatei ist beschädigt oder unvollständig. Es wurde nichts geändert.",
  localDiskFull: "Das Laufwerk ist voll. Geben Sie Speicherplatz frei und versuchen Sie es erneut.",
  localDatabaseKept:
    "Ihre Daten sind weiterhin in {dataDir}. In einem anderen Speicherordner würde eine leere Datenbank angelegt.",
  localDatabaseMissing:
    "Die Datenbank wurde in {dataDir} nicht gefunden. Liegt der Ordner auf einem externen Laufwerk oder einem Netzlaufwerk, verbinden Sie das Laufwerk und versuchen Sie es erneut. Wählen Sie andernfalls den Ordner mit der Datenbank. In einem leeren Ordner wird eine neue Datenbank angelegt.",
  localDatabaseReplaced:
    "{dataDir} enthält eine andere Datenbank als zuvor. Liegt der Ordner auf einem externen Laufwerk oder einem Netzlaufwerk, verbinden Sie das Laufwerk und versuchen Sie es erneut. Um künftig diese Datenbank zu verwenden, wählen Sie den Ordner noch einmal.",
  localPhotosMissing:
    "In {dataDir} fehlt der Ordner „files“ mit den Fotos. Legen Sie den Ordner zurück und versuchen Sie es erneut. Um ohne diese Fotos fortzufahren, wählen Sie denselben Speicherordner noch einmal.",
  startupErrorTitle: "Orbelle konnte nicht starten",
  startupErrorLocalMessage: `Die lokalen Dienste konnten nicht starten. Bitte versuchen Sie es erneut. Wenn das Problem bestehen bleibt, schreiben Sie an ${supportAddress}.`,
  localStackErrorTitle: "Die lokalen Dienste konnten nicht starten",
  localStackErrorMessage: `Bitte versuchen Sie es erneut. Wenn das Problem bestehen bleibt, schreiben Sie an ${supportAddress}.`,
  localStackChangeDatabaseFolderButton: "Speicherordner ändern",
  localStackRetryButton: "Start erneut versuchen",
  localStackOpeningButton: "Wird geöffnet...",
  localStackRestartingButton: "Neustart...",
  localStackContactText: `Wenn das Problem bestehen bleibt, schreiben Sie uns an ${supportLink}`,
  localApiCrashedTitle: "Die lokalen Dienste wurden unerwartet beendet",
  localApiCrashedMessage:
    "Der Programmdienst im Hintergrund arbeitet nicht mehr. Bitte starten Sie das Programm neu.",
  localApiCrashedRestartButton: "Programm neu starten",
  localApiCrashedRestartingButton: "Neustart...",
  databaseLockTitle: "Datenbank in Verwendung",
  databaseLockSameMachineMessage: "Das Programm ist bereits geöffnet und verwendet diesen Datenbankordner.",
  databaseLockSameMachineDetail:
    "Datenbank: {dataDir}\n\nEine lokale Datenbank kann immer nur von einem Programmfenster verwendet werden. Bitte schließen Sie das andere und versuchen Sie es erneut.",
  databaseLockStaleTitle: "Frühere Sitzung gefunden",
  databaseLockStaleMessage: "Das Programm wurde beim letzten Mal möglicherweise nicht richtig beendet.",
  databaseLockStaleDetail:
    "Datenbank: {dataDir}\n\nSie können in der Regel gefahrlos fortfahren. Vergewissern Sie sich aber, dass diese Datenbank nirgends sonst verwendet wird.",
  databaseLockForeignTitle: "Datenbank auf einem anderen Computer in Verwendung",
  databaseLockForeignMessage: "Dieser Datenbankordner wird offenbar von einem anderen Computer verwendet.",
  databaseLockForeignDetail:
    "Datenbank: {dataDir}\nComputer: {hostname}\nLetzte Aktivitaet: {timestamp}\n\nDer Start kann die Datenbank beschaedigen. Trotzdem fortfahren?",
  databaseLockQuit: "Beenden",
  databaseLockContinue: "Fortfahren",
  privateWorkspaceName: "Ihr privater Arbeitsbereich",
  privateWorkspaceDescription: "Ihr persönlicher Arbeitsbereich",
  dinoDriverSetupTitle: "Dino-Lite muss eingerichtet werden",
  dinoDriverSetupMessage:
    "Windows erkennt die gewählte Dino-Lite-Kamera, aber die Dino-Lite-Anbindung hat keinen Zugriff darauf.",
  dinoDriverSetupDetail:
    "Installieren Sie zuerst Dino-Capture, damit Windows den Dino-Lite-Treiber verwendet. Sie können auch ohne automatische Vergrößerung, Kalibrierung, LEDs und Microtouch weiterarbeiten.",
  dinoDriverSetupDetailDotNet35:
    "Die Dino-Lite-Anbindung benötigt .NET Framework 3.5, um die DNX-Komponente zu laden. Aktivieren Sie .NET Framework 3.5 in den Windows-Features (oder installieren Sie es von der Microsoft-Website) und starten Sie das Programm neu. Sie können auch ohne automatische Vergrößerung, Kalibrierung, LEDs und Microtouch weiterarbeiten.",
  dinoDriverSetupDetailBoth:
    "Installieren Sie Dino-Capture, damit Windows den Dino-Lite-Treiber verwendet, und aktivieren Sie .NET Framework 3.5. Starten Sie danach das Programm neu. Sie können auch ohne automatische Vergrößerung, Kalibrierung, LEDs und Microtouch weiterarbeiten.",
  dinoDriverSetupOpenDinoCapture: "Dino-Lite-Downloads öffnen",
  dinoDriverSetupOpenDotNet35: "Anleitung zu .NET Framework 3.5 öffnen",
  captureSaveErrorTitle: "Foto konnte nicht gespeichert werden",
  captureSaveDiskFullMessage:
    "Das Ziellaufwerk ist voll oder sein Speicherkontingent ist erreicht. Schaffen Sie Platz und nehmen Sie das Foto noch einmal auf.",
  captureSavePermissionDeniedMessage:
    "Orbelle darf nicht in den Speicherordner schreiben. Prüfen Sie die Berechtigungen des Ordners und nehmen Sie das Foto noch einmal auf.",
  captureSaveDestinationUnavailableMessage:
    "Der Speicherordner ist nicht mehr vorhanden oder nicht erreichbar. Machen Sie den Ordner oder das Laufwerk verfügbar und nehmen Sie das Foto noch einmal auf.",
  captureSavePathTooLongMessage:
    "Der Speicherpfad ist für das Betriebssystem zu lang. Verwenden Sie einen kürzeren Ordnerpfad und nehmen Sie das Foto noch einmal auf.",
  captureSaveResourceLimitMessage:
    "Im System sind zu viele Dateien geöffnet. Schließen Sie nicht benötigte Programme oder starten Sie Orbelle neu und nehmen Sie das Foto noch einmal auf.",
  captureSaveDeviceUnavailableMessage:
    "Das Ziellaufwerk ist getrennt, beschäftigt oder antwortet nicht. Verbinden Sie es wieder oder warten Sie, bis es verfügbar ist, und nehmen Sie das Foto noch einmal auf.",
  captureSaveNetworkUnavailableMessage:
    "Der Speicherort im Netzwerk ist nicht verfügbar. Stellen Sie die Netzwerkverbindung wieder her und nehmen Sie das Foto noch einmal auf.",
  captureSaveUnknownMessage:
    "Beim Vorbereiten oder Schreiben des Fotos ist ein unerwarteter Fehler aufgetreten. Prüfen Sie, ob der Speicherort verfügbar und beschreibbar ist, und versuchen Sie es erneut.",
  captureSaveLocationDetail: "Es wurde kein Foto gespeichert.\n\nSpeicherort: {folder}",
  captureSaveLocationUnknown: "Nicht verfügbar",
  measurementSaveErrorTitle: "Messungen konnten nicht gespeichert werden",
  measurementSaveErrorMessage:
    "Die geänderten Messungen konnten nicht in das Foto geschrieben werden. Prüfen Sie, ob die Datei und ihr Ordner verfügbar und beschreibbar sind, und versuchen Sie es erneut.",
  measurementSaveTooLargeMessage:
    "Im Foto ist kein Platz für so viele Messungen. Löschen Sie einige davon und versuchen Sie es erneut.",
  measurementSaveErrorDetail: "Das Originalfoto bleibt unverändert.\n\nFoto: {path}",
  splashStarting: "Startet",
  updateTitle: "Update verfügbar",
  updateMessage: "Orbelle {latestVersion} ist verfügbar (installierte Version: {currentVersion}).",
  updateDetail:
    "Sie können das Update jetzt laden, sich später erinnern lassen oder diese Version überspringen.",
  updateDownload: "Herunterladen",
  updateRemindLater: "Später",
  updateSkipVersion: "Version überspringen",
  loginCallbackSuccess: "Anmeldung erfolgreich",
  loginCallbackSuccessDetail: "Sie können dieses Fenster schließen und zum Programm zurückkehren.",
  loginCallbackFailed: "Anmeldung fehlgeschlagen",
  loginCallbackFailedDetail: "Bitte schließen Sie dieses Fenster und versuchen Sie es im Programm erneut.",
  dinoRestartRequiredTitle: "Neustart für Dino-Lite erforderlich",
  dinoRestartRequiredMessage: "Ein Dino-Lite-Gerät wurde angeschlossen, während das Programm lief.",
  dinoRestartRequiredDetail:
    "Damit Vergrößerung, Kalibrierung und Gerätesteuerung richtig arbeiten, ist ein Neustart nötig. Sie können auch ohne diese Funktionen weiterarbeiten und später neu starten.",
  dinoRestartNow: "Jetzt neu starten",
  dinoRestartIgnore: "Ignorieren",
};
