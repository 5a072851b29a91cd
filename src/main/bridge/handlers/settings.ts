/*
 * Reads and changes the settings, and reports or chooses the default session folder.
 */
import type { Shell } from "@vistrel/shell";
import { defaultSessionBaseFolder } from "../../foundation/capture-paths.ts";
import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";
import {
  chooseDefaultSessionFolder,
  updateSettings,
  updateSettingsFromGuest,
} from "../operations/settings.ts";

/**
 * The sender decides how an update is applied. If its contents have a host, it is a guest and its
 * changes go to updateSettingsFromGuest as received; otherwise updateSettings gets them, or an
 * empty object when they are missing.
 */
export function settingsHandlers(shell: Shell) {
  return {
    "settings:get": () => requireServices().settings.get(),
    "settings:update": (changes, sender) =>
      sender.contents.host ? updateSettingsFromGuest(changes) : updateSettings(changes ?? {}),
    "settings:default-session-folder": () => ({ defaultFolder: defaultSessionBaseFolder(shell) }),
    "settings:choose-default-session-folder": () => chooseDefaultSessionFolder(shell),
  } satisfies Partial<Handlers>;
}
