// Prepares the browser profile: writes the required preferences and removes the stale lock of a killed browser.
import {
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { connect } from "node:net";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";

type Preferences = { [name: string]: unknown };

// Content settings that are set to 2, which blocks without a prompt (1 would allow).
const DENIED = [
  "ar",
  "automatic_downloads",
  "clipboard",
  "geolocation",
  "hid_guard",
  "idle_detection",
  "local_fonts",
  "media_stream_camera",
  "media_stream_mic",
  "midi_sysex",
  "notifications",
  "popups",
  "sensors",
  "serial_guard",
  "usb_guard",
  "vr",
  "window_placement",
];

const REQUIRED_PREFERENCES: Preferences = {
  profile: {
    // Allow third-party cookies: the web application's API can be on another site.
    cookie_controls_mode: 0,
    block_third_party_cookies: false,
    default_content_setting_values: Object.fromEntries(DENIED.map((name) => [name, 2])),
  },
  credentials_enable_service: false,
  // The shell asks where to save a download; the browser would also show its own popup.
  download_bubble: { partial_view_enabled: false },
  // The URLs of guests can hold a sign-in token.
  history: { saving_disabled: true },
  translate: { enabled: false },
};

const HANDOVER_TIMEOUT_MS = 3000;
const RETRY_MS = 50;

/** Two browsers would corrupt the profile, so this waits for the browser of a killed instance to exit. */
export async function prepareProfile(profile: string): Promise<void> {
  const end = Date.now() + HANDOVER_TIMEOUT_MS;
  while (Date.now() < end && (await answers(lockSocket(profile)))) await setTimeout(RETRY_MS);
  removeLock(profile);
  writePreferences(join(profile, "Default"));
  blockSessionRestore(join(profile, "Default"));
}

/**
 * For session restore the browser saves every frame's URL and form contents, including a guest's sign-in token. No
 * setting turns that off, so an empty file takes the place of each folder that the browser would write to.
 */
function blockSessionRestore(folder: string): void {
  for (const name of ["Sessions", "Sessions_Encrypted"]) {
    const path = join(folder, name);
    if (statSync(path, { throwIfNoEntry: false })?.isFile()) continue;
    rmSync(path, { recursive: true, force: true });
    writeFileSync(path, "");
  }
}

/** Removes the singleton lock of a browser that did not clean up. Part of the lock is in the temporary folder. */
export function removeLock(profile: string): void {
  const socket = lockSocket(profile);
  if (socket) {
    const folder = dirname(socket);
    for (const name of ["SingletonCookie", "SingletonSocket"]) rmSync(join(folder, name), { force: true });
    try {
      rmdirSync(folder);
    } catch {
      // Already removed.
    }
  }
  for (const name of ["SingletonLock", "SingletonCookie", "SingletonSocket"]) {
    rmSync(join(profile, name), { force: true });
  }
}

function lockSocket(profile: string): string | null {
  try {
    return readlinkSync(join(profile, "SingletonSocket"));
  } catch {
    return null;
  }
}

function answers(socketPath: string | null): Promise<boolean> {
  if (!socketPath) return Promise.resolve(false);
  return new Promise((resolve) => {
    const socket = connect(socketPath, () => {
      socket.destroy();
      resolve(true);
    });
    socket.once("error", () => resolve(false));
  });
}

/** Skips the write if nothing changes, so that the program can start on a full disk. */
function writePreferences(folder: string): void {
  const file = join(folder, "Preferences");
  const present = readPreferences(file);
  const updated = JSON.stringify(merge(present, REQUIRED_PREFERENCES));
  if (updated === JSON.stringify(present)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(`${file}.new`, updated);
  renameSync(`${file}.new`, file);
}

function readPreferences(file: string): Preferences {
  try {
    return asRecord(JSON.parse(readFileSync(file, "utf8")));
  } catch {
    // A new profile, or a corrupt file that the browser could not read either.
    return {};
  }
}

function merge(present: Preferences, required: Preferences): Preferences {
  const merged = { ...present };
  for (const [name, value] of Object.entries(required)) {
    merged[name] = typeof value === "object" ? merge(asRecord(present[name]), asRecord(value)) : value;
  }
  return merged;
}

const asRecord = (value: unknown) =>
  (typeof value === "object" && value !== null ? value : {}) as Preferences;
