/*
 * Registers the program on Linux as the handler of orbelle addresses, and does nothing on other
 * platforms. An installed program and a development run describe themselves with different names
 * and desktop files.
 */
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
  // An AppImage runs from a temporary mount that disappears when it exits, so the path of the
  // image file itself is registered. If the variable holds no absolute path, the running
  // executable is used.
  const appImage = safeString(process.env.APPIMAGE);
  const result = await registerLinuxProtocolClient(
    shell.installed
      ? {
          scheme: "orbelle",
          executablePath: isAbsolute(appImage) ? appImage : shell.executablePath,
          applicationName: `${shell.name} URL Handler`,
          desktopFileName: PACKAGED_DESKTOP_FILE_NAME,
        }
      : {
          scheme: "orbelle",
          executablePath: shell.executablePath,
          arguments: [shell.folders.application],
          applicationName: `${shell.name} (Development)`,
          desktopFileName: DEVELOPMENT_DESKTOP_FILE_NAME,
        },
  );
  // A registration that did not succeed is only logged as a warning.
  log[result.registered ? "info" : "warn"]("URL scheme registration", result);
}
