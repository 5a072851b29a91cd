import { isAbsolute } from "node:path";
import type { Shell } from "@vistrel/shell";
import { createLogger } from "../foundation/app-logger.ts";
import { safeString } from "../foundation/utils.ts";
import {
  DEVELOPMENT_DESKTOP_FILE_NAME,
  PACKAGED_DESKTOP_FILE_NAME,
  registerLinuxProtocolClient,
} from "./linux-url-handler.ts";

const log = createLogger("main");

/** Asks the desktop to hand addresses of the program's scheme to it. Without that, the program runs all the same. */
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
  const result = await registerLinuxProtocolClient({ scheme: "orbelle", ...command, ...names });
  log[result.registered ? "info" : "warn"]("URL scheme registration", result);
}
