/*
 * Supplies the Slovak wording for the main process, keyed in the same way as the other languages
 * so that callers can ask for a text without knowing which language is active. The export's name
 * matters: the shorthand in MAIN_I18N turns it into the language code `sk`, which resolveLanguage
 * matches against the user's setting. Strings leave here unfinished where they contain {name}
 * marks, and it takes a fillText call on the result of mainText or mainRuntimeText to complete
 * them. The strings with the support contact need no such call, since it is already part of them
 * after import.
 */
import type { MainTexts } from "./en.ts";
import { supportAddress, supportLink } from "./support.ts";

/**
 * Keep a number after a colon, as in "Chýbajúce fotografie: {count}": Slovak nouns change form
 * between 1, 2 to 4, and 5 or more, and fillText inserts the value without adjusting any word. The
 * waitingForSignIn and waitingForServer texts start with a plural verb and no subject, so they
 * read correctly only when it is clear that photos are meant. In localPhotosMissing, „files“ is a
 * folder name and stays untranslated. refusedPhotosDetailLocal leaves out the advice about
 * uploading as a new record, so an edit to the shared first sentence has to be made in both
 * variants.
 */
export const sk: MainTexts = {
  commonOk: "OK",
  commonCancel: "Zrušiť",
  commonConfirm: "Potvrdiť",
  commonWarning: "Upozornenie",
  commonUnexpectedError: "Vyskytla sa neočakávaná chyba.",
  conflictTitle: "Možný konflikt s kamerou",
  conflictMessage: "Je spustený program na prácu s kamerou, ktorý môže prekážať: {app}.",
  conflictDetail: "Zatvorte {app}, aby bola kamera pri fotografovaní voľná.",
  mediaFeaturePackTitle: "Vyžaduje sa Windows Media Feature Pack",
  mediaFeaturePackMessage: "Chýbajú súčasti systému Windows na snímanie kamerou.",
  mediaFeaturePackDetail:
    "V systéme Windows N alebo KN nainštalujte Microsoft Media Feature Pack cez Nastavenia > Aplikácie > Voliteľné funkcie. Potom reštartujte Windows a znova otvorte Orbelle. Ak nemáte edíciu N ani KN, obráťte sa na správcu IT, pretože multimediálne súčasti systému Windows môžu byť poškodené.\n\nChýbajúce súčasti: {components}",
  mediaFeaturePackOpenSettings: "Otvoriť voliteľné funkcie",
  mediaFeaturePackContinue: "Pokračovať",
  appleSiliconTitle: "Dostupná verzia pre Apple Silicon",
  appleSiliconMessage:
    "Tento Mac má procesor Apple Silicon, ale používate verziu Orbelle pre Intel cez Rosettu.",
  appleSiliconDetail:
    "Preklad cez Rosettu program citeľne spomaľuje. Najlepší výkon dosiahnete s verziou Orbelle pre Apple Silicon.",
  appleSiliconDownload: "Stiahnuť verziu pre Apple Silicon",
  appleSiliconContinue: "Pokračovať",
  unsavedTitle: "Fotografie nie sú uložené",
  unsavedMessage: "Toto sedenie obsahuje fotografie, ktoré ešte neboli nahrané.",
  unsavedMessageLocal: "Toto sedenie obsahuje fotografie, ktoré ešte neboli uložené do lokálnej databázy.",
  unsavedDetail:
    "Nasnímané fotografie zostávajú v priečinku sedenia. Môžete ich nahrať teraz, otvoriť tento priečinok alebo program ukončiť a nahrať ich neskôr.",
  unsavedDetailLocal:
    "Nasnímané fotografie zostávajú v priečinku sedenia. Môžete ich teraz uložiť do lokálnej databázy, otvoriť tento priečinok alebo program ukončiť a uložiť ich neskôr.",
  unsavedUploadCaptures: "Nahrať snímky",
  unsavedUploadCapturesLocal: "Uložiť snímky",
  unsavedOpenSessionFolder: "Otvoriť priečinok sedenia",
  unsavedExitWithoutSaving: "Ukončiť a nahrať neskôr",
  unsavedExitWithoutSavingLocal: "Ukončiť a uložiť neskôr",
  unsavedTemporaryDetail:
    "Zostanú v tomto počítači. Program ich uloží po ďalšom spustení, keď sa prihlásite.",
  refusedPhotosMessage:
    "Niektoré fotografie zo staršieho vyšetrenia sa nepodarilo uložiť. Ich kapilaroskopia už neexistuje alebo ich neprijíma.",
  refusedPhotosDetail:
    "Fotografie sú teraz v tomto priečinku:\n{folder}\n\nAk ich chcete nahrať ako novú kapilaroskopiu, zvoľte „Otvoriť existujúce sedenie“.",
  refusedPhotosDetailLocal: "Fotografie sú teraz v tomto priečinku:\n{folder}",
  waitingPhotosMessage:
    "Niektoré fotografie zo starších vyšetrení ešte nie sú uložené. Zostávajú v tomto počítači.",
  waitingForSignIn: "Čakajú na vaše prihlásenie",
  waitingForServer: "Čakajú na server; program to skúša ďalej",
  waitingForPermission: "Váš účet ich nesmie uložiť",
  waitingForQuota: "Limit úložiska je dosiahnutý",
  waitingForSpace: "Disk, na ktorý sa ukladajú fotografie, je plný; program to skúša ďalej",
  waitingForAcceptance: "Server ich momentálne neprijíma",
  waitingElsewhere: "Vytvorené pre iný cloud alebo iný priečinok úložiska",
  otherUserMessage: "Webová aplikácia prihlásila iného používateľa, preto sa Orbelle odhlásil.",
  otherUserDetail: "Prihláste sa znova do účtu, ktorý má dostať vaše fotografie.",
  openExistingSessionFolderTitle: "Otvoriť existujúci priečinok sedenia",
  chooseDefaultSessionFolderTitle: "Vybrať predvolený priečinok sedení",
  calibrationPickImageTitle: "Vybrať kalibračný obrázok",
  calibrationPickImagesFilter: "Obrázky",
  diagnosticsSaveTitle: "Uložiť správu pre technickú podporu",
  diagnosticsJsonFilter: "Správa pre technickú podporu",
  localBackupTitle: "Zálohovať lokálnu databázu",
  localBackupFilter: "Archív databázy (tar.gz)",
  localBackupMissingTitle: "Chýbajú fotografie",
  localBackupMissingMessage: "Chýbajúce fotografie: {count}",
  localBackupMissingDetail:
    "Tieto fotografie sú v databáze, ale ich súbory v priečinku úložiska chýbajú. Ak sú súbory na inom disku alebo v zálohe, najprv ich vráťte späť. Záloha bez nich nahradí predchádzajúcu s rovnakým názvom.",
  localBackupMissingButton: "Zálohovať bez nich",
  localRestoreTitle: "Obnoviť zálohu lokálnej databázy",
  localDatabaseChooseDataDirTitle: "Vybrať priečinok lokálneho úložiska",
  localRestoreConfirmTitle: "Obnoviť lokálnu databázu?",
  localRestoreConfirmMessage: "Obnovením tejto zálohy sa nahradí súčasná lokálna databáza.",
  localRestoreConfirmDetail: "Lokálna služba sa počas obnovy zastaví a potom sa znova spustí.",
  localRestoreConfirmButton: "Obnoviť",
  localRestoreCodeTitle: "Neznámy kód v zálohe",
  localRestoreCodeMessage: "Záloha obsahuje programový kód, ktorý súčasná databáza nemá.",
  localRestoreCodeDetail:
    "Je to bežné, ak zálohu zapísala iná verzia programu. Inak mohol niekto súbor zmeniť: kód by potom mohol čítať alebo meniť všetky záznamy. Zálohu obnovte, len ak poznáte jej pôvod.",
  localRestoreRecoveryTitle: "Obnova databázy vyžaduje reštart",
  localRestoreRecoveryMessage: "Obnova databázy zlyhala a lokálna služba programu sa nedala znova spustiť.",
  localRestoreRecoveryDetail:
    "Orbelle nemôže v lokálnom režime bezpečne pokračovať. Reštartujte program a skúste to znova, alebo ho zatvorte a ak problém pretrváva, obráťte sa na podporu.",
  localRestoreRecoveryRestart: "Reštartovať program",
  localRestoreRecoveryClose: "Zatvoriť program",
  localArchiveDamaged: "Súbor zálohy je poškodený alebo neúplný. Nič sa nezmenilo.",
  localDiskFull: "Disk je plný. Uvoľnite miesto a skúste to znova.",
  localDatabaseKept:
    "Vaše údaje sú stále v priečinku {dataDir}. V inom priečinku úložiska by sa vytvorila prázdna databáza.",
  localDatabaseMissing:
    "Databáza sa v {dataDir} nenašla. Ak je priečinok na externom alebo sieťovom disku, pripojte disk a skúste to znova. Inak vyberte priečinok, v ktorom je databáza. V prázdnom priečinku sa vytvorí nová databáza.",
  localDatabaseReplaced:
    "V {dataDir} je iná databáza ako predtým. Ak je priečinok na externom alebo sieťovom disku, pripojte disk a skúste to znova. Ak chcete odteraz používať túto databázu, vyberte priečinok znova.",
  localPhotosMissing:
    "V {dataDir} chýba priečinok „files“ s fotografiami. Vráťte priečinok na miesto a skúste to znova. Ak chcete pokračovať bez týchto fotografií, vyberte znova ten istý priečinok úložiska.",
  startupErrorTitle: "Chyba pri spustení Orbelle",
  startupErrorLocalMessage: `Lokálne služby sa nepodarilo spustiť. Skúste to znova. Ak problém pretrváva, napíšte na ${supportAddress}.`,
  localStackErrorTitle: "Lokálne služby sa nepodarilo spustiť",
  localStackErrorMessage: `Skúste to znova. Ak problém pretrváva, napíšte na ${supportAddress}.`,
  localStackChangeDatabaseFolderButton: "Zmeniť priečinok úložiska",
  localStackRetryButton: "Skúsiť spustenie znova",
  localStackOpeningButton: "Otvára sa...",
  localStackRestartingButton: "Reštartuje sa...",
  localStackContactText: `Ak problém pretrváva, napíšte nám na ${supportLink}`,
  localApiCrashedTitle: "Lokálne služby sa neočakávane zastavili",
  localApiCrashedMessage: "Vnútorná služba programu prestala fungovať. Reštartujte program.",
  localApiCrashedRestartButton: "Reštartovať program",
  localApiCrashedRestartingButton: "Reštartuje sa...",
  databaseLockTitle: "Databáza sa používa",
  databaseLockSameMachineMessage: "Program je už otvorený a používa tento priečinok databázy.",
  databaseLockSameMachineDetail:
    "Databáza: {dataDir}\n\nLokálnu databázu môže naraz používať len jeden spustený program. Zatvorte druhý a skúste to znova.",
  databaseLockStaleTitle: "Zistené predchádzajúce spustenie",
  databaseLockStaleMessage: "Program sa naposledy možno neukončil správne.",
  databaseLockStaleDetail:
    "Databáza: {dataDir}\n\nPokračovať je zvyčajne bezpečné, overte však, že túto databázu nepoužíva nikto iný.",
  databaseLockForeignTitle: "Databázu používa iný počítač",
  databaseLockForeignMessage: "Zdá sa, že tento priečinok databázy používa iný počítač.",
  databaseLockForeignDetail:
    "Databáza: {dataDir}\nPočítač: {hostname}\nPosledná aktivita: {timestamp}\n\nSpustenie môže databázu poškodiť. Napriek tomu pokračovať?",
  databaseLockQuit: "Ukončiť",
  databaseLockContinue: "Pokračovať",
  privateWorkspaceName: "Váš súkromný pracovný priestor",
  privateWorkspaceDescription: "Váš osobný pracovný priestor",
  dinoDriverSetupTitle: "Dino-Lite treba nastaviť",
  dinoDriverSetupMessage:
    "Windows vybranú kameru Dino-Lite vidí, ale prepojenie s Dino-Lite k nej nemá prístup.",
  dinoDriverSetupDetail:
    "Najprv nainštalujte Dino-Capture, aby Windows používal ovládač Dino-Lite. Môžete pokračovať aj bez automatického zväčšenia, kalibrácie, LED a Microtouch.",
  dinoDriverSetupDetailDotNet35:
    "Prepojenie s Dino-Lite potrebuje na načítanie súčasti DNX funkciu .NET Framework 3.5. Zapnite .NET Framework 3.5 vo funkciách systému Windows (alebo ho nainštalujte z webu Microsoftu) a reštartujte program. Môžete pokračovať aj bez automatického zväčšenia, kalibrácie, LED a Microtouch.",
  dinoDriverSetupDetailBoth:
    "Nainštalujte Dino-Capture, aby Windows používal ovládač Dino-Lite, a zapnite funkciu .NET Framework 3.5. Potom reštartujte program. Môžete pokračovať aj bez automatického zväčšenia, kalibrácie, LED a Microtouch.",
  dinoDriverSetupOpenDinoCapture: "Otvoriť stránku na stiahnutie Dino-Lite",
  dinoDriverSetupOpenDotNet35: "Otvoriť návod k .NET Framework 3.5",
  captureSaveErrorTitle: "Fotografiu sa nepodarilo uložiť",
  captureSaveDiskFullMessage:
    "Cieľový disk je plný alebo je vyčerpaná jeho kvóta. Uvoľnite miesto a odfoťte znova.",
  captureSavePermissionDeniedMessage:
    "Orbelle nemá povolenie zapisovať do cieľového priečinka. Skontrolujte oprávnenia priečinka a odfoťte znova.",
  captureSaveDestinationUnavailableMessage:
    "Cieľový priečinok už neexistuje alebo nie je dostupný. Sprístupnite priečinok alebo disk a odfoťte znova.",
  captureSavePathTooLongMessage:
    "Cesta na uloženie je pre operačný systém príliš dlhá. Použite kratšiu cestu a odfoťte znova.",
  captureSaveResourceLimitMessage:
    "V systéme je otvorených príliš veľa súborov. Zatvorte nepoužívané programy alebo reštartujte Orbelle a odfoťte znova.",
  captureSaveDeviceUnavailableMessage:
    "Cieľový disk je odpojený, zaneprázdnený alebo neodpovedá. Znova ho pripojte alebo počkajte, kým bude dostupný, a odfoťte znova.",
  captureSaveNetworkUnavailableMessage:
    "Sieťové umiestnenie nie je dostupné. Obnovte sieťové pripojenie a odfoťte znova.",
  captureSaveUnknownMessage:
    "Pri príprave alebo zápise fotografie sa vyskytla neočakávaná chyba. Skontrolujte, či je umiestnenie dostupné a dá sa doň zapisovať, a skúste to znova.",
  captureSaveLocationDetail: "Žiadna fotografia nebola uložená.\n\nUmiestnenie: {folder}",
  captureSaveLocationUnknown: "Nedostupné",
  measurementSaveErrorTitle: "Merania sa nepodarilo uložiť",
  measurementSaveErrorMessage:
    "Zmeny meraní sa nepodarilo zapísať do fotografie. Skontrolujte, či sú súbor a jeho priečinok dostupné a dá sa do nich zapisovať, a skúste to znova.",
  measurementSaveTooLargeMessage:
    "Vo fotografii nie je miesto na toľko meraní. Niektoré odstráňte a skúste to znova.",
  measurementSaveErrorDetail: "Pôvodná fotografia zostala nezmenená.\n\nFotografia: {path}",
  splashStarting: "Spúšťa sa",
  updateTitle: "Dostupná aktualizácia",
  updateMessage: "Je dostupná verzia Orbelle {latestVersion} (súčasná verzia: {currentVersion}).",
  updateDetail: "Môžete ju stiahnuť teraz, nechať si ju pripomenúť neskôr alebo túto verziu preskočiť.",
  updateDownload: "Stiahnuť",
  updateRemindLater: "Neskôr",
  updateSkipVersion: "Preskočiť verziu",
  loginCallbackSuccess: "Prihlásenie bolo úspešné",
  loginCallbackSuccessDetail: "Toto okno môžete zatvoriť a vrátiť sa do programu.",
  loginCallbackFailed: "Prihlásenie zlyhalo",
  loginCallbackFailedDetail: "Zatvorte toto okno a skúste to znova z programu.",
  dinoRestartRequiredTitle: "Dino-Lite vyžaduje reštart",
  dinoRestartRequiredMessage: "Zariadenie Dino-Lite bolo pripojené, keď už bol program spustený.",
  dinoRestartRequiredDetail:
    "Aby správne fungovalo čítanie zväčšenia, kalibrácia a ovládanie zariadenia, je potrebný reštart. Môžete pokračovať bez týchto funkcií a reštartovať neskôr.",
  dinoRestartNow: "Reštartovať teraz",
  dinoRestartIgnore: "Ignorovať",
};
