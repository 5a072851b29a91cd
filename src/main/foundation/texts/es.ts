/*
 * Supplies the Spanish wording for the same set of keys as the English texts, with the compiler
 * enforcing that the two sets match. The English module is imported for its type only, so that
 * import is erased and no English text is loaded or used as a fallback from here. Support contacts
 * come from the same constants as in English and are inserted when this module is evaluated, which
 * keeps the address and link identical across both languages. Other variable parts stay in the
 * strings as brace names, to be replaced later.
 */
import type { MainTexts } from "./en.ts";
import { supportAddress, supportLink } from "./support.ts";

/**
 * The annotation makes a key added to `en` a compile error here until it is translated, and a key
 * removed there an error until it is deleted here. Brace names stay in English because they are
 * lookup names, not prose: `Equipo: {hostname}` translates the label alone. Their position may
 * follow Spanish grammar: `localPhotosMissing` opens with `{dataDir}`, whereas the English
 * sentence mentions the folder first. The folder name «files» is also kept untranslated, since it
 * names a real directory on disk. Texts address the user formally (usted), as in `Cierre` and
 * `Puede`, so new entries should use the same form.
 */
export const es: MainTexts = {
  commonOk: "Aceptar",
  commonCancel: "Cancelar",
  commonConfirm: "Confirmar",
  commonWarning: "Advertencia",
  commonUnexpectedError: "Se ha producido un error inesperado.",
  conflictTitle: "Posible conflicto con la cámara",
  conflictMessage: "Está abierta una aplicación de cámara que puede interferir: {app}.",
  conflictDetail: "Cierre {app} para evitar conflictos de acceso a la cámara mientras toma las fotos.",
  mediaFeaturePackTitle: "Se necesita el Media Feature Pack de Windows",
  mediaFeaturePackMessage: "Faltan componentes de Windows para capturar con la cámara.",
  mediaFeaturePackDetail:
    "En Windows N o KN, instale el Microsoft Media Feature Pack desde Configuración > Aplicaciones > Características opcionales. Después reinicie Windows y vuelva a abrir Orbelle. Si no tiene una edición N o KN, consulte a su administrador de informática, ya que los componentes multimedia de Windows podrían estar dañados.\n\nComponentes que faltan: {components}",
  mediaFeaturePackOpenSettings: "Abrir características opcionales",
  mediaFeaturePackContinue: "Continuar",
  appleSiliconTitle: "Versión para Apple Silicon disponible",
  appleSiliconMessage:
    "Este Mac tiene un procesador Apple Silicon, pero está usando la versión de Orbelle para Intel a través de Rosetta.",
  appleSiliconDetail:
    "La traducción de Rosetta hace que la aplicación vaya notablemente más lenta. Descargue la versión de Orbelle para Apple Silicon para obtener el mejor rendimiento.",
  appleSiliconDownload: "Descargar la versión para Apple Silicon",
  appleSiliconContinue: "Continuar",
  unsavedTitle: "Fotos sin guardar",
  unsavedMessage: "Esta sesión tiene fotos que aún no se han subido.",
  unsavedMessageLocal: "Esta sesión tiene fotos que aún no se han guardado en la base de datos local.",
  unsavedDetail:
    "Las fotos ya tomadas permanecen en la carpeta de la sesión. Puede subirlas ahora, abrir esa carpeta, o salir y subirlas más tarde si lo necesita.",
  unsavedDetailLocal:
    "Las fotos ya tomadas permanecen en la carpeta de la sesión. Puede guardarlas ahora en la base de datos local, abrir esa carpeta, o salir y guardarlas más tarde si lo necesita.",
  unsavedUploadCaptures: "Subir capturas",
  unsavedUploadCapturesLocal: "Guardar capturas",
  unsavedOpenSessionFolder: "Abrir la carpeta de la sesión",
  unsavedExitWithoutSaving: "Salir y subir más tarde",
  unsavedExitWithoutSavingLocal: "Salir y guardar más tarde",
  unsavedTemporaryDetail:
    "Permanecen en este equipo. El programa las guardará tras el próximo inicio, cuando haya iniciado sesión.",
  refusedPhotosMessage:
    "Algunas fotos de un examen anterior no se pudieron guardar. Su capilaroscopia ya no existe o no las acepta.",
  refusedPhotosDetail:
    "Las fotos están ahora en esta carpeta:\n{folder}\n\nPara subirlas como una nueva capilaroscopia, elija «Abrir sesión existente».",
  refusedPhotosDetailLocal: "Las fotos están ahora en esta carpeta:\n{folder}",
  waitingPhotosMessage:
    "Algunas fotos de exámenes anteriores aún no están guardadas. Permanecen en este equipo.",
  waitingForSignIn: "Esperan a que inicie sesión",
  waitingForServer: "Esperan al servidor; el programa sigue intentándolo",
  waitingForPermission: "Su cuenta no puede guardarlas",
  waitingForQuota: "Se ha alcanzado el límite de almacenamiento",
  waitingForSpace: "La unidad donde se guardan las fotos está llena; el programa sigue intentándolo",
  waitingForAcceptance: "El servidor no las acepta por ahora",
  waitingElsewhere: "Tomadas para otra nube u otra carpeta de almacenamiento",
  otherUserMessage: "La aplicación web inició la sesión de otro usuario, por lo que Orbelle cerró la suya.",
  otherUserDetail: "Vuelva a iniciar sesión con la cuenta que debe recibir sus fotos.",
  openExistingSessionFolderTitle: "Abrir una carpeta de sesión existente",
  chooseDefaultSessionFolderTitle: "Elegir la carpeta de sesiones predeterminada",
  calibrationPickImageTitle: "Seleccionar la imagen de calibración",
  calibrationPickImagesFilter: "Imágenes",
  diagnosticsSaveTitle: "Guardar el informe de soporte técnico",
  diagnosticsJsonFilter: "Informe de soporte técnico",
  localBackupTitle: "Hacer copia de seguridad de la base de datos local",
  localBackupFilter: "Archivo de base de datos (tar.gz)",
  localBackupMissingTitle: "Faltan fotos",
  localBackupMissingMessage: "Fotos que faltan: {count}",
  localBackupMissingDetail:
    "Estas fotos figuran en la base de datos, pero sus archivos no están en la carpeta de almacenamiento. Si los archivos están en otra unidad o en una copia de seguridad, recupérelos primero. Una copia sin ellas reemplaza una anterior con el mismo nombre.",
  localBackupMissingButton: "Hacer copia sin ellas",
  localRestoreTitle: "Restaurar una copia de seguridad de la base de datos local",
  localDatabaseChooseDataDirTitle: "Elegir la carpeta de almacenamiento local",
  localRestoreConfirmTitle: "¿Restaurar la base de datos local?",
  localRestoreConfirmMessage: "Al restaurar esta copia se reemplazará la base de datos local actual.",
  localRestoreConfirmDetail: "El servicio local se detendrá durante la restauración y se reiniciará después.",
  localRestoreConfirmButton: "Restaurar",
  localRestoreCodeTitle: "Código desconocido en la copia de seguridad",
  localRestoreCodeMessage:
    "La copia de seguridad contiene código de programa que la base de datos actual no tiene.",
  localRestoreCodeDetail:
    "Es normal si otra versión del programa escribió la copia. De lo contrario, es posible que alguien haya modificado el archivo: el código podría leer o cambiar todos los registros. Restaure la copia solo si conoce su procedencia.",
  localRestoreRecoveryTitle: "La recuperación de la base de datos requiere reiniciar",
  localRestoreRecoveryMessage:
    "No se pudo restaurar la base de datos y el servicio local de la aplicación no pudo reiniciarse.",
  localRestoreRecoveryDetail:
    "Orbelle no puede continuar de forma segura en modo local. Reinicie el programa para volver a intentar el inicio, o ciérrelo y contacte con soporte si el problema continúa.",
  localRestoreRecoveryRestart: "Reiniciar el programa",
  localRestoreRecoveryClose: "Cerrar el programa",
  localArchiveDamaged: "La copia de seguridad está dañada o incompleta. No se ha cambiado nada.",
  localDiskFull: "La unidad está llena. Libere espacio y vuelva a intentarlo.",
  localDatabaseKept:
    "Sus datos siguen en {dataDir}. En otra carpeta de almacenamiento se crearía una base de datos vacía.",
  localDatabaseMissing:
    "No se ha encontrado la base de datos en {dataDir}. Si la carpeta está en una unidad externa o de red, conecte la unidad y vuelva a intentarlo. Si no, elija la carpeta que contiene la base de datos. En una carpeta vacía se crea una base de datos nueva.",
  localDatabaseReplaced:
    "{dataDir} contiene una base de datos distinta de la anterior. Si la carpeta está en una unidad externa o de red, conecte la unidad y vuelva a intentarlo. Para usar esta base de datos a partir de ahora, elija la carpeta de nuevo.",
  localPhotosMissing:
    "En {dataDir} falta la carpeta «files» con las fotos. Devuelva la carpeta a su sitio y vuelva a intentarlo. Para continuar sin estas fotos, elija de nuevo la misma carpeta de almacenamiento.",
  startupErrorTitle: "Error al iniciar Orbelle",
  startupErrorLocalMessage: `No se pudieron iniciar los servicios locales. Vuelva a intentarlo. Si el problema continúa, escriba a ${supportAddress}.`,
  localStackErrorTitle: "No se pudieron iniciar los servicios locales",
  localStackErrorMessage: `Vuelva a intentarlo. Si el problema continúa, escriba a ${supportAddress}.`,
  localStackChangeDatabaseFolderButton: "Cambiar la carpeta de almacenamiento",
  localStackRetryButton: "Reintentar inicio",
  localStackOpeningButton: "Abriendo...",
  localStackRestartingButton: "Reiniciando...",
  localStackContactText: `Si el problema continúa, escríbanos a ${supportLink}`,
  localApiCrashedTitle: "Los servicios locales se detuvieron inesperadamente",
  localApiCrashedMessage:
    "El servicio interno de la aplicación ha dejado de funcionar. Reinicie el programa.",
  localApiCrashedRestartButton: "Reiniciar el programa",
  localApiCrashedRestartingButton: "Reiniciando...",
  databaseLockTitle: "Base de datos en uso",
  databaseLockSameMachineMessage: "Esta aplicación ya está abierta y usa esta carpeta de base de datos.",
  databaseLockSameMachineDetail:
    "Base de datos: {dataDir}\n\nLa aplicación solo puede usar una base de datos local desde una ventana a la vez. Cierre la otra y vuelva a intentarlo.",
  databaseLockStaleTitle: "Se ha detectado una sesión anterior",
  databaseLockStaleMessage: "Es posible que una sesión anterior no se cerrara correctamente.",
  databaseLockStaleDetail:
    "Base de datos: {dataDir}\n\nNormalmente es seguro continuar, pero asegúrese de que nadie más esté usando esta base de datos.",
  databaseLockForeignTitle: "Base de datos en uso en otro equipo",
  databaseLockForeignMessage: "Parece que otro equipo está usando esta carpeta de base de datos.",
  databaseLockForeignDetail:
    "Base de datos: {dataDir}\nEquipo: {hostname}\nÚltima actividad: {timestamp}\n\nIniciar ahora puede dañar la base de datos. ¿Continuar de todos modos?",
  databaseLockQuit: "Salir",
  databaseLockContinue: "Continuar",
  privateWorkspaceName: "Su espacio de trabajo privado",
  privateWorkspaceDescription: "Su espacio de trabajo personal",
  dinoDriverSetupTitle: "Es necesario configurar Dino-Lite",
  dinoDriverSetupMessage:
    "Windows detecta la cámara Dino-Lite seleccionada, pero la integración de Dino-Lite no puede acceder a ella.",
  dinoDriverSetupDetail:
    "Instale primero Dino-Capture para que Windows use el controlador de Dino-Lite. Puede continuar sin aumento automático, calibración, LED ni Microtouch.",
  dinoDriverSetupDetailDotNet35:
    "La integración de Dino-Lite necesita .NET Framework 3.5 para cargar el componente DNX. Active .NET Framework 3.5 en las características de Windows (o instálelo desde el sitio web de Microsoft) y reinicie la aplicación. Puede continuar sin aumento automático, calibración, LED ni Microtouch.",
  dinoDriverSetupDetailBoth:
    "Instale Dino-Capture para que Windows use el controlador de Dino-Lite y active .NET Framework 3.5. Después reinicie la aplicación. Puede continuar sin aumento automático, calibración, LED ni Microtouch.",
  dinoDriverSetupOpenDinoCapture: "Abrir las descargas de Dino-Lite",
  dinoDriverSetupOpenDotNet35: "Abrir la guía de .NET Framework 3.5",
  captureSaveErrorTitle: "No se pudo guardar la foto",
  captureSaveDiskFullMessage:
    "La unidad de destino está llena o ha alcanzado su cuota de almacenamiento. Libere espacio y vuelva a tomar la foto.",
  captureSavePermissionDeniedMessage:
    "Orbelle no tiene permiso para escribir en la carpeta de destino. Revise los permisos de la carpeta y vuelva a tomar la foto.",
  captureSaveDestinationUnavailableMessage:
    "La carpeta de destino ya no existe o no está accesible. Haga que la carpeta o la unidad esté disponible y vuelva a tomar la foto.",
  captureSavePathTooLongMessage:
    "La ruta de guardado es demasiado larga para el sistema operativo. Use una ruta más corta y vuelva a tomar la foto.",
  captureSaveResourceLimitMessage:
    "El sistema tiene demasiados archivos abiertos. Cierre las aplicaciones que no use o reinicie Orbelle y vuelva a tomar la foto.",
  captureSaveDeviceUnavailableMessage:
    "La unidad de destino está desconectada, ocupada o no responde. Vuelva a conectarla o espere a que esté disponible y vuelva a tomar la foto.",
  captureSaveNetworkUnavailableMessage:
    "La ubicación de red no está disponible. Restablezca la conexión de red y vuelva a tomar la foto.",
  captureSaveUnknownMessage:
    "Se produjo un error inesperado al preparar o escribir la foto. Compruebe que la ubicación esté disponible y permita escribir, y vuelva a intentarlo.",
  captureSaveLocationDetail: "No se guardó ninguna foto.\n\nUbicación: {folder}",
  captureSaveLocationUnknown: "No disponible",
  measurementSaveErrorTitle: "No se pudieron guardar las mediciones",
  measurementSaveErrorMessage:
    "Los cambios en las mediciones no se pudieron escribir en la foto. Compruebe que el archivo y su carpeta estén disponibles y permitan escribir, y vuelva a intentarlo.",
  measurementSaveTooLargeMessage:
    "La foto no tiene espacio para tantas mediciones. Elimine algunas y vuelva a intentarlo.",
  measurementSaveErrorDetail: "La foto original no ha cambiado.\n\nFoto: {path}",
  splashStarting: "Iniciando",
  updateTitle: "Actualización disponible",
  updateMessage: "Orbelle {latestVersion} está disponible (versión actual: {currentVersion}).",
  updateDetail: "Puede descargarla ahora, recibir un recordatorio más tarde u omitir esta versión.",
  updateDownload: "Descargar",
  updateRemindLater: "Más tarde",
  updateSkipVersion: "Omitir versión",
  loginCallbackSuccess: "Sesión iniciada correctamente",
  loginCallbackSuccessDetail: "Puede cerrar esta ventana y volver a la aplicación.",
  loginCallbackFailed: "No se pudo iniciar sesión",
  loginCallbackFailedDetail: "Cierre esta ventana y vuelva a intentarlo desde la aplicación.",
  dinoRestartRequiredTitle: "Es necesario reiniciar para usar Dino-Lite",
  dinoRestartRequiredMessage:
    "Se ha conectado un dispositivo Dino-Lite mientras la aplicación estaba abierta.",
  dinoRestartRequiredDetail:
    "Es necesario reiniciar para que la lectura del aumento, la calibración y los controles del dispositivo funcionen correctamente. Puede continuar sin estas funciones y reiniciar más tarde.",
  dinoRestartNow: "Reiniciar ahora",
  dinoRestartIgnore: "Ignorar",
};
