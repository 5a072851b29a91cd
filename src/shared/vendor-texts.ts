/** The microscopes' warnings and refusals in English. The main process sends the key, and the page translates it. */
export const VENDOR_TEXTS = {
  capillaroscopeWarningUnavailable:
    "Capillaroscope hardware-button integration is unavailable. Video capture can continue.",
  capillaroscopeWarningAmbiguous:
    "Multiple matching capillaroscope devices were found. The hardware trigger is disabled to avoid binding the wrong unit.",
  capillaroscopeWarningSelectionFailed:
    "The capillaroscope SDK could not select this device. Video capture can continue, but the hardware trigger is unavailable.",
  dinoWarningInitializationFailed:
    "The Dino-Lite integration could not initialize. Video can continue, but automatic magnification and device controls are unavailable.",
  dinoWarningUnavailable:
    "The selected Dino-Lite video device is not available through the Dino-Lite SDK. Video can continue, but automatic magnification and device controls are disabled.",
  dinoWarningAmbiguous:
    "Multiple matching Dino-Lite devices were found. Device controls and automatic magnification are disabled to avoid binding the wrong unit.",
  dinoWarningSelectionFailed:
    "The Dino-Lite SDK could not select this device. Video can continue, but automatic magnification and device controls are unavailable.",
  dinoWarningRestartRequired:
    "The Dino-Lite was connected after application startup. Restart the application to enable automatic magnification and device controls.",
  dinoWarningIntegrationDegraded:
    "Dino-Lite automatic magnification was working earlier in this session, but it is no longer being read correctly. Restart the application to fix this problem.",
  dinoNoControlConnection: "No Dino-Lite control connection is active.",
  dinoMicrotouchUnavailable: "This Dino-Lite has no MicroTouch button.",
  dinoMicrotouchRejected: "The Dino-Lite did not enable MicroTouch.",
  dinoLedUnavailable: "This Dino-Lite has no LED control.",
  dinoLedRejected: "The Dino-Lite rejected the LED command.",
  gScopeWarningUnavailable:
    "Smart G-Scope integration is unavailable. Video can continue, but automatic measurements and the hardware trigger are disabled.",
  gScopeWarningAmbiguous:
    "Multiple matching Smart G-Scope devices were found. Automatic measurements and the hardware trigger are disabled to avoid binding the wrong unit.",
  gScopeWarningSelectionFailed:
    "The Smart G-Scope SDK could not select this device. Video can continue, but automatic measurements and the hardware trigger are unavailable.",
  gScopeFirmwareUpdateRequired: "Update the Smart G-Scope firmware to version 1.4.6 or newer.",
  gscopeLensInfoUnavailableWarning:
    "Smart G-Scope lens information is unavailable; automatic measurement is disabled.",
  gscopeCalibrationOutOfDistanceWarning:
    "Out of distance: automatic pixel calibration is unavailable at this focus position.",
  gScopeNotCapillaryMode: "Smart G-Scope is not in capillary mode.",
  gscopeNoControlConnection: "No Smart G-Scope control connection is active.",
  gscopeFirmwareInfoUnavailable: "Smart G-Scope firmware/protocol information could not be read.",
  gscopeNativeControlsUnavailable:
    "The installed Smart G-Scope native library does not expose focus and LED controls yet.",
  gscopeAutofocusUnavailable: "Autofocus is unavailable.",
  gscopeAutofocusRejected: "The Smart G-Scope rejected autofocus.",
  gscopeFocusPositionInvalid: "Focus position must be between 1 and 255.",
  gscopeFocusPositionRejected: "The Smart G-Scope rejected the focus position.",
  gscopeFocusControlUnavailable: "Focus control is unavailable.",
  gscopeFocusNearRejected: "The Smart G-Scope rejected the near-focus step.",
  gscopeFocusFarRejected: "The Smart G-Scope rejected the far-focus step.",
  gscopeIlluminatorUnavailable: "Illuminator control is unavailable.",
  gscopeIlluminatorRejected: "The Smart G-Scope rejected the illuminator command.",
  gscopeControlRejected: "The Smart G-Scope control was rejected.",
} as const;
