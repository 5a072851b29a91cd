// Fingers are numbered from the thumb: 2 is the index finger, 5 the little one. The order of both lists is the
// order in which the program shows, reviews and advances.
export const FINGER_TYPES = ["L2", "L3", "L4", "L5", "R2", "R3", "R4", "R5"] as const;
export type FingerType = (typeof FINGER_TYPES)[number];

/** `ABCD` is one view of the whole nail, not a list of the four. */
export const FINGER_SECTORS = ["NONE", "ABCD", "A", "B", "C", "D"] as const;
export type FingerSector = (typeof FINGER_SECTORS)[number];

/** In the order of the settings dialog. The compiler asks for the texts of a new language. */
export const LANGUAGES = [
  { code: "en", name: "English" },
  { code: "es", name: "Español" },
  { code: "it", name: "Italiano" },
  { code: "de", name: "Deutsch" },
  { code: "sk", name: "Slovenčina" },
] as const;
export type LanguageCode = (typeof LANGUAGES)[number]["code"];

export const CAMERA_TYPE = {
  GENERIC: "GENERIC",
  DINO_LITE: "DINO_LITE",
  GSCOPE: "GSCOPE",
  CAPILLAROSCOPE: "CAPILLAROSCOPE",
} as const;
export type CameraType = keyof typeof CAMERA_TYPE;

/** Bits 16 to 23 of the Smart G-Scope's status word. */
export const SMART_G_SCOPE_MODE = {
  MAGNIFICATION_40: 0x00,
  MAGNIFICATION_250: 0x01,
  MAGNIFICATION_180: 0x02,
  MAGNIFICATION_100: 0x04,
  TEMPERATURE: 0x05,
  /** The 250× optical path with capillary illumination. */
  CAPILLARY: 0x0a,
} as const;

/** The explicit choice of no calibration; null means automatic. */
export const CALIBRATION_NONE_SENTINEL = "__NONE__";
export const CALIBRATION_MIN_MAGNIFICATION = 1;
export const CALIBRATION_MAX_MAGNIFICATION = 750;

export const PRODUCT_NAME = "Orbelle";

// Folders and files
export const APP_HOME_FOLDER = ".vistrel";
export const APP_NAMESPACE_CLOUD = "vistrel";
export const APP_NAMESPACE_LOCAL = "orbelle-io-desktop";
export const LOGS_DIR_NAME = "logs";
export const WIN32_EXE_EXT = ".exe";

// The local stack
export const APP_DEFAULT_DATABASE = "vistrel";
export const APP_DEFAULT_USER = "vistrel";
export const LOCAL_DB_LOCK_FILENAME = ".vistrel.lock";
export const LOCAL_DB_DEFAULT_DIR = "OrbelleDatabase";
export const FLYWAY_MIGRATIONS_VERSION = "1.23.6";
export const KILL_GRACE_MS = 3_500;
export const POLL_INTERVAL_MS_250 = 250;
export const POLL_INTERVAL_MS_500 = 500;
export const FORCE_KILL_AFTER_SHUTDOWN_MS = 10_000;

// Addresses
export const LOCAL_HOST = "127.0.0.1";
/** Names under `.localhost` never leave the computer. No server listens here: the program intercepts the requests. */
export const LOCAL_WEB_HOST = "web.vistrel.localhost";
export const LOCAL_API_BASE_URL = `https://${LOCAL_WEB_HOST}/api`;
export const LOCAL_WEB_BASE_URL = `https://${LOCAL_WEB_HOST}/web/`;
export const API_PATH = "/api";
export const AUTH_CALLBACK_HOST = "auth";
export const SESSION_COOKIE_NAME = "_orbelle_session";

// HTTP and content
export const HEADER_CONTENT_TYPE = "content-type";
export const HEADER_USER_AGENT = "User-Agent";
export const MIME_APPLICATION_JSON = "application/json";
export const MIME_IMAGE_JPEG = "image/jpeg";
export const DATA_TEXT_HTML_UTF8_PREFIX = "data:text/html;charset=utf-8,";

// Capture
export const CDS_CONTROL_FLAG_AUTO = 1;
export const CDS_CONTROL_FLAG_MANUAL = 2;
export const VIDEO_RECORDING_ENABLED = true;

/** What the quality assessment can find wrong with a frame, in the order in which it is reported. */
export const QUALITY_ISSUE_LABELS = [
  "TOO_DARK",
  "TOO_MANY_REFLECTIONS",
  "TOO_BLURRY",
  "INCORRECT_PLACEMENT",
  "INVALID",
  "LOW_MAGNIFICATION",
] as const;

/** Stands in for an organization id when the user works in their private workspace. */
export const PRIVATE_WORKSPACE_ID = "private";
