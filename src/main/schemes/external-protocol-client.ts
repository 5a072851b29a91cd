import { isAbsolute } from "node:path";
import type { Shell } from "@vistrel/shell";
import { createLogger } from "../foundation/app-logger.ts";
import { safeString } from "../foundation/utils.ts";
import { APP_SCHEME } from "./app-scheme.ts";
import {
  DEVELOPMENT_DESKTOP_FILE_NAME,
  PACKAGED_DESKTOP_FILE_NAME,
  registerLinuxProtocolClient,
} from "./linux-url-handler.ts";

const log = createLogger("main");

/** Registers the program as the desktop's handler for its URL scheme. A failure is only logged. */
export async function registerExternalProtocolClient(shell: Shell): Promise<void> {
  if (process.platform !== "linux") return;
  const appImage = safeString(process.env.APPIMAGE);
  const command =
    shell.installed && isAbsolute(appImage)
      ? { executablePath: appImage }
      : { executablePath: shell.executablePath, arguments: [shell.folders.application] };
  const names = shell.installed
    ? { applicationName: `${shell.name} URL Handler`, desktopFileName: PACKAGED_DESKTOP_FILE_NAME }
    : { applicationName: `${shell.name} (Development)`, desktopFileName: DEVELOPMENT_DESKTOP_FILE_NAME };
  const result = await registerLinuxProtocolClient({ scheme: APP_SCHEME, ...command, ...names });
  log[result.registered ? "info" : "warn"]("URL scheme registration", result);
}
