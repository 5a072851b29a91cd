/*
 * Supplies the Italian wording for the main process as one constant object of plain strings, with
 * no logic of its own. MAIN_I18N holds it under `it`, so a configured language such as "IT" is
 * lowercased by resolveLanguage and leads here. mainText then reads one string by key, and
 * mainRuntimeText may swap that key for its Local variant first. Values known only at run time
 * stay in the strings as {name} marks for fillText, while the support contact is built in by
 * template literals once, when the module loads.
 */
import type { MainTexts } from "./en.ts";
import { supportAddress, supportLink } from "./support.ts";

/**
 * The MainTexts annotation makes the compiler reject a misspelled key or a missing required one.
 * An empty string passes that check, but mainText uses `||`, so the user would then see the
 * English text. Names in braces are identifiers, not words to translate: fillText turns "Foto
 * mancanti: {count}" with count 12 into "Foto mancanti: 12", but a mark renamed to {numero} would
 * find no value and appear on screen as written. In local mode unsavedMessage becomes
 * unsavedMessageLocal because mainRuntimeText finds that key in `en`; the Italian table isn't
 * consulted for that choice.
 */
export const it: MainTexts = {
  commonOk: "OK",
  commonCancel: "Annulla",
  commonConfirm: "Conferma",
  commonWarning: "Avviso",
  commonUnexpectedError: "Si è verificato un errore imprevisto.",
  conflictTitle: "Possibile conflitto con la telecamera",
  conflictMessage: "È aperta un'applicazione per telecamere che può interferire: {app}.",
  conflictDetail: "Chiudere {app} per evitare conflitti di accesso alla telecamera durante l'acquisizione.",
  mediaFeaturePackTitle: "Media Feature Pack di Windows necessario",
  mediaFeaturePackMessage: "Mancano i componenti di Windows per l'acquisizione dalla telecamera.",
  mediaFeaturePackDetail:
    "Su Windows N o KN, installare Microsoft Media Feature Pack da Impostazioni > App > Funzionalità facoltative. Riavviare poi Windows e riaprire Orbelle. Se non si tratta di un'edizione N o KN, rivolgersi all'amministratore IT: i componenti multimediali di Windows potrebbero essere danneggiati.\n\nComponenti mancanti: {components}",
  mediaFeaturePackOpenSettings: "Apri funzionalità facoltative",
  mediaFeaturePackContinue: "Continua",
  appleSiliconTitle: "Versione per Apple Silicon disponibile",
  appleSiliconMessage:
    "Questo Mac ha un processore Apple Silicon, ma è in uso la versione Intel di Orbelle tramite Rosetta.",
  appleSiliconDetail:
    "La traduzione di Rosetta rallenta sensibilmente l'applicazione. Per le prestazioni migliori, scaricare la versione di Orbelle per Apple Silicon.",
  appleSiliconDownload: "Scarica la versione per Apple Silicon",
  appleSiliconContinue: "Continua",
  unsavedTitle: "Foto non archiviate",
  unsavedMessage: "Questa sessione contiene foto non ancora caricate.",
  unsavedMessageLocal: "Questa sessione contiene foto non ancora salvate nel database locale.",
  unsavedDetail:
    "Le foto già scattate restano nella cartella della sessione. È possibile caricarle ora, aprire la cartella oppure uscire e caricarle più tardi se necessario.",
  unsavedDetailLocal:
    "Le foto già scattate restano nella cartella della sessione. È possibile salvarle ora nel database locale, aprire la cartella oppure uscire e salvarle più tardi se necessario.",
  unsavedUploadCaptures: "Carica acquisizioni",
  unsavedUploadCapturesLocal: "Salva acquisizioni",
  unsavedOpenSessionFolder: "Apri cartella della sessione",
  unsavedExitWithoutSaving: "Esci e carica più tardi",
  unsavedExitWithoutSavingLocal: "Esci e salva più tardi",
  unsavedTemporaryDetail:
    "Restano su questo computer. Il programma le archivia dopo il prossimo avvio, una volta effettuato l'accesso.",
  refusedPhotosMessage:
    "Alcune foto di un esame precedente non sono state archiviate. La loro capillaroscopia non esiste più o non le accetta.",
  refusedPhotosDetail:
    "Le foto si trovano ora in questa cartella:\n{folder}\n\nPer caricarle come nuova capillaroscopia, scegliere «Apri sessione esistente».",
  refusedPhotosDetailLocal: "Le foto si trovano ora in questa cartella:\n{folder}",
  waitingPhotosMessage:
    "Alcune foto di esami precedenti non sono ancora archiviate. Restano su questo computer.",
  waitingForSignIn: "In attesa dell'accesso",
  waitingForServer: "In attesa del server; il programma continua a provare",
  waitingForPermission: "Il suo account non può archiviarle",
  waitingForQuota: "Il limite di archiviazione è stato raggiunto",
  waitingForSpace: "L'unità in cui sono salvate le foto è piena; il programma continua a provare",
  waitingForAcceptance: "Il server al momento non le accetta",
  waitingElsewhere: "Scattate per un altro cloud o un'altra cartella di archiviazione",
  otherUserMessage: "L'applicazione web ha fatto accedere un altro utente, quindi Orbelle si è disconnesso.",
  otherUserDetail: "Accedi di nuovo con l'account che deve ricevere le tue foto.",
  openExistingSessionFolderTitle: "Apri una cartella di sessione esistente",
  chooseDefaultSessionFolderTitle: "Scegli la cartella predefinita delle sessioni",
  calibrationPickImageTitle: "Seleziona l'immagine di calibrazione",
  calibrationPickImagesFilter: "Immagini",
  diagnosticsSaveTitle: "Salva il rapporto di assistenza tecnica",
  diagnosticsJsonFilter: "Rapporto di assistenza tecnica",
  localBackupTitle: "Esegui il backup del database locale",
  localBackupFilter: "Archivio del database (tar.gz)",
  localBackupMissingTitle: "Foto mancanti",
  localBackupMissingMessage: "Foto mancanti: {count}",
  localBackupMissingDetail:
    "Queste foto sono nel database, ma i loro file non sono nella cartella di archiviazione. Se i file si trovano su un'altra unità o in un backup, recuperarli prima. Un backup senza queste foto sostituisce quello precedente con lo stesso nome.",
  localBackupMissingButton: "Esegui il backup senza",
  localRestoreTitle: "Ripristina un backup del database locale",
  localDatabaseChooseDataDirTitle: "Scegli la cartella di archiviazione locale",
  localRestoreConfirmTitle: "Ripristinare il database locale?",
  localRestoreConfirmMessage: "Il ripristino di questo backup sostituirà il database locale attuale.",
  localRestoreConfirmDetail: "Il servizio locale si fermerà durante il ripristino e si riavvierà al termine.",
  localRestoreConfirmButton: "Ripristina",
  localRestoreCodeTitle: "Codice sconosciuto nel backup",
  localRestoreCodeMessage: "Il backup contiene codice di programma che il database attuale non ha.",
  localRestoreCodeDetail:
    "È normale se il backup è stato scritto da un'altra versione del programma. Altrimenti qualcuno potrebbe aver modificato il file: il codice potrebbe leggere o modificare tutti i dati. Ripristinare il backup solo se se ne conosce la provenienza.",
  localRestoreRecoveryTitle: "Il recupero del database richiede un riavvio",
  localRestoreRecoveryMessage:
    "Il ripristino del database non è riuscito e il servizio locale dell'applicazione non si è riavviato.",
  localRestoreRecoveryDetail:
    "Orbelle non può continuare in sicurezza in modalità locale. Riavviare il programma per ritentare l'avvio, oppure chiuderlo e contattare l'assistenza se il problema persiste.",
  localRestoreRecoveryRestart: "Riavvia il programma",
  localRestoreRecoveryClose: "Chiudi il programma",
  localArchiveDamaged: "Il file di backup è danneggiato o incompleto. Non è stato modificato nulla.",
  localDiskFull: "L'unità è piena. Liberare spazio e riprovare.",
  localDatabaseKept:
    "I dati sono ancora in {dataDir}. In un'altra cartella di archiviazione verrebbe creato un database vuoto.",
  localDatabaseMissing:
    "Il database non è stato trovato in {dataDir}. Se la cartella si trova su un'unità esterna o di rete, collegare l'unità e riprovare. Altrimenti scegliere la cartella che contiene il database. In una cartella vuota viene creato un nuovo database.",
  localDatabaseReplaced:
    "{dataDir} contiene un database diverso da quello precedente. Se la cartella si trova su un'unità esterna o di rete, collegare l'unità e riprovare. Per usare questo database d'ora in poi, scegliere di nuovo la cartella.",
  localPhotosMissing:
    "In {dataDir} manca la cartella «files» con le foto. Rimettere la cartella al suo posto e riprovare. Per continuare senza queste foto, scegliere di nuovo la stessa cartella di archiviazione.",
  startupErrorTitle: "Errore di avvio di Orbelle",
  startupErrorLocalMessage: `Impossibile avviare i servizi locali. Riprovare. Se il problema persiste, scrivere a ${supportAddress}.`,
  localStackErrorTitle: "Impossibile avviare i servizi locali",
  localStackErrorMessage: `Riprovare. Se il problema persiste, scrivere a ${supportAddress}.`,
  localStackChangeDatabaseFolderButton: "Cambia cartella di archiviazione",
  localStackRetryButton: "Riprova avvio",
  localStackOpeningButton: "Apertura...",
  localStackRestartingButton: "Riavvio...",
  localStackContactText: `Se il problema persiste, scriveteci a ${supportLink}`,
  localApiCrashedTitle: "I servizi locali si sono interrotti in modo imprevisto",
  localApiCrashedMessage:
    "Il servizio interno dell'applicazione ha smesso di funzionare. Riavviare il programma.",
  localApiCrashedRestartButton: "Riavvia il programma",
  localApiCrashedRestartingButton: "Riavvio...",
  databaseLockTitle: "Database in uso",
  databaseLockSameMachineMessage:
    "Questa applicazione è già aperta e sta usando questa cartella del database.",
  databaseLockSameMachineDetail:
    "Database: {dataDir}\n\nUn database locale può essere usato da una sola finestra dell'applicazione alla volta. Chiudere l'altra e riprovare.",
  databaseLockStaleTitle: "Rilevata una sessione precedente",
  databaseLockStaleMessage: "Una sessione precedente potrebbe non essere stata chiusa correttamente.",
  databaseLockStaleDetail:
    "Database: {dataDir}\n\nDi solito si può continuare senza rischi, ma assicurarsi che nessun altro stia usando questo database.",
  databaseLockForeignTitle: "Database in uso su un altro computer",
  databaseLockForeignMessage: "Questa cartella del database sembra essere in uso su un altro computer.",
  databaseLockForeignDetail:
    "Database: {dataDir}\nComputer: {hostname}\nUltima attività: {timestamp}\n\nL'avvio può danneggiare il database. Continuare comunque?",
  databaseLockQuit: "Esci",
  databaseLockContinue: "Continua",
  privateWorkspaceName: "Spazio di lavoro privato",
  privateWorkspaceDescription: "Spazio di lavoro personale",
  dinoDriverSetupTitle: "Configurazione di Dino-Lite necessaria",
  dinoDriverSetupMessage:
    "Windows rileva la telecamera Dino-Lite selezionata, ma l'integrazione Dino-Lite non riesce ad accedervi.",
  dinoDriverSetupDetail:
    "Installare prima Dino-Capture, in modo che Windows usi il driver Dino-Lite. È possibile continuare senza ingrandimento automatico, calibrazione, LED e Microtouch.",
  dinoDriverSetupDetailDotNet35:
    "L'integrazione Dino-Lite richiede .NET Framework 3.5 per caricare il componente DNX. Attivare .NET Framework 3.5 nelle funzionalità di Windows (o installarlo dal sito Microsoft), quindi riavviare l'applicazione. È possibile continuare senza ingrandimento automatico, calibrazione, LED e Microtouch.",
  dinoDriverSetupDetailBoth:
    "Installare Dino-Capture, in modo che Windows usi il driver Dino-Lite, e attivare .NET Framework 3.5. Riavviare poi l'applicazione. È possibile continuare senza ingrandimento automatico, calibrazione, LED e Microtouch.",
  dinoDriverSetupOpenDinoCapture: "Apri i download di Dino-Lite",
  dinoDriverSetupOpenDotNet35: "Apri la guida a .NET Framework 3.5",
  captureSaveErrorTitle: "Impossibile salvare la foto",
  captureSaveDiskFullMessage:
    "L'unità di destinazione è piena o ha raggiunto la quota di spazio. Liberare spazio e scattare di nuovo la foto.",
  captureSavePermissionDeniedMessage:
    "Orbelle non ha il permesso di scrivere nella cartella di salvataggio. Controllare i permessi della cartella e scattare di nuovo la foto.",
  captureSaveDestinationUnavailableMessage:
    "La cartella di salvataggio non esiste più o non è raggiungibile. Rendere disponibile la cartella o l'unità e scattare di nuovo la foto.",
  captureSavePathTooLongMessage:
    "Il percorso di salvataggio è troppo lungo per il sistema operativo. Usare un percorso più breve e scattare di nuovo la foto.",
  captureSaveResourceLimitMessage:
    "Nel sistema sono aperti troppi file. Chiudere le applicazioni non in uso o riavviare Orbelle, quindi scattare di nuovo la foto.",
  captureSaveDeviceUnavailableMessage:
    "L'unità di destinazione è scollegata, occupata o non risponde. Ricollegarla o attendere che sia disponibile, quindi scattare di nuovo la foto.",
  captureSaveNetworkUnavailableMessage:
    "Il percorso di rete non è disponibile. Ripristinare la connessione di rete e scattare di nuovo la foto.",
  captureSaveUnknownMessage:
    "Si è verificato un errore imprevisto durante la preparazione o la scrittura della foto. Controllare che la destinazione sia disponibile e scrivibile, quindi riprovare.",
  captureSaveLocationDetail: "Nessuna foto è stata salvata.\n\nDestinazione: {folder}",
  captureSaveLocationUnknown: "Non disponibile",
  measurementSaveErrorTitle: "Impossibile salvare le misurazioni",
  measurementSaveErrorMessage:
    "Non è stato possibile scrivere nella foto le modifiche alle misurazioni. Controllare che il file e la sua cartella siano disponibili e scrivibili, quindi riprovare.",
  measurementSaveTooLargeMessage:
    "Nella foto non c'è spazio per così tante misurazioni. Eliminarne alcune, quindi riprovare.",
  measurementSaveErrorDetail: "La foto originale resta invariata.\n\nFoto: {path}",
  splashStarting: "Avvio",
  updateTitle: "Aggiornamento disponibile",
  updateMessage: "È disponibile Orbelle {latestVersion} (versione attuale: {currentVersion}).",
  updateDetail: "È possibile scaricarlo ora, ricevere un promemoria più tardi o saltare questa versione.",
  updateDownload: "Scarica",
  updateRemindLater: "Più tardi",
  updateSkipVersion: "Salta versione",
  loginCallbackSuccess: "Accesso riuscito",
  loginCallbackSuccessDetail: "È possibile chiudere questa finestra e tornare all'applicazione.",
  loginCallbackFailed: "Accesso non riuscito",
  loginCallbackFailedDetail: "Chiudere questa finestra e riprovare dall'applicazione.",
  dinoRestartRequiredTitle: "Riavvio necessario per Dino-Lite",
  dinoRestartRequiredMessage: "Un dispositivo Dino-Lite è stato collegato mentre l'applicazione era aperta.",
  dinoRestartRequiredDetail:
    "Per il corretto funzionamento della lettura dell'ingrandimento, della calibrazione e dei comandi del dispositivo è necessario un riavvio. È possibile continuare senza queste funzioni e riavviare più tardi.",
  dinoRestartNow: "Riavvia ora",
  dinoRestartIgnore: "Ignora",
};
