import { isAbsolute } from "node:path";
import type { Shell } from "@vistrel/shell";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { safeString } from "../foundation/utils.ts";
import { APP_SCHEME } from "./app-scheme.ts";
import {
  DEVELOPMENT_DESKTOP_FILE_NAME,
  PACKAGED_DESKTOP_FILE_NAME,
  registerLinuxProtocolClient,
} from "./linux-url-handler.ts";
import { registerWindowsProtocolClient } from "./windows-url-handler.ts";

const log = createLogger("main");

/**
 * Registers the program as the desktop's handler for its URL scheme. A failure is only logged. macOS takes handlers
 * only from an application bundle, so nothing can be registered there.
 */
export async function registerExternalProtocolClient(shell: Shell): Promise<void> {
  try {
    if (process.platform === "linux") await registerOnLinux(shell);
    if (process.platform === "win32") {
      await registerWindowsProtocolClient(APP_SCHEME, [shell.executablePath, shell.folders.application]);
      log.info("External protocol client registration checked", { scheme: APP_SCHEME, registered: true });
    }
  } catch (error) {
    log.warn("Failed to register external protocol client", describeError(error));
  }
}

async function registerOnLinux(shell: Shell): Promise<void> {
  const appImage = safeString(process.env.APPIMAGE);
  const command =
    shell.installed && isAbsolute(appImage)
      ? { executablePath: appImage }
      : { executablePath: shell.executablePath, arguments: [shell.folders.application] };
  const names = shell.installed
    ? { applicationName: `${shell.name} URL Handler`, desktopFileName: PACKAGED_DESKTOP_FILE_NAME }
    : { applicationName: `${shell.name} (Development)`, desktopFileName: DEVELOPMENT_DESKTOP_FILE_NAME };
  const result = await registerLinuxProtocolClient({ scheme: APP_SCHEME, ...command, ...names });
  const details = { scheme: APP_SCHEME, ...result };
  if (result.registered) log.info("Linux protocol client registration checked", details);
  else log.warn("Failed to register Linux protocol client", details);
}
