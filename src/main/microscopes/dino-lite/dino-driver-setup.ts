import type { CameraHost } from "../../camera/camera-host.ts";
import type { DriverSetup } from "../../camera/collaborators.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { DEPLOYMENT } from "../../foundation/configuration/deployment.ts";
import { type MainTextKey, mainText, resolveLanguage } from "../../foundation/texts/index.ts";
import type { DinoLite } from "./dino-lite.ts";
import { type DinoLiteSetupProblem, detectDinoLiteSetupProblem } from "./dino-lite-setup-check.ts";

const log = createLogger("camera-service");

type BindOutcome = Pick<DinoLite, "needsDriverSetup" | "dnxLoadFailed">;

/** Shows setup help when a Dino-Lite streams but cannot be controlled because its driver is missing. */
export class DinoDriverSetup implements DriverSetup {
  readonly #host: CameraHost;
  readonly #dinoLite: BindOutcome;
  readonly #detectProblem: typeof detectDinoLiteSetupProblem;

  constructor(host: CameraHost, dinoLite: BindOutcome, detectProblem = detectDinoLiteSetupProblem) {
    this.#host = host;
    this.#dinoLite = dinoLite;
    this.#detectProblem = detectProblem;
  }

  async offerDinoDriverSetup(assertCurrent: () => void): Promise<void> {
    const { app, mainWindow, settingsStore } = this.#host;
    const { needsDriverSetup, dnxLoadFailed: componentFailed } = this.#dinoLite;
    if (!mainWindow || mainWindow.closed || !(needsDriverSetup || componentFailed)) return;

    const setup = componentFailed ? await checkSetup(this.#detectProblem) : null;
    assertCurrent();
    // An unknown answer still offers the guide, but not a download that may be needless.
    const offersGuide = componentFailed && setup?.dotNet35Installed !== true;
    const offersDownload = !componentFailed || setup?.dinoCaptureInstalled === false;

    const language = resolveLanguage(app.locale, settingsStore?.get().language);
    const text = (key: MainTextKey) => mainText(language, key);
    const links = [
      ...(offersDownload
        ? [{ key: "dinoDriverSetupOpenDinoCapture", url: DEPLOYMENT.dinoLiteDownloadURL } as const]
        : []),
      ...(offersGuide
        ? [{ key: "dinoDriverSetupOpenDotNet35", url: DEPLOYMENT.dotNet35GuideURL } as const]
        : []),
    ];
    const pressed = await app.dialogs.message({
      parent: mainWindow,
      type: "warning",
      title: text("dinoDriverSetupTitle"),
      message: text("dinoDriverSetupMessage"),
      detail: text(
        !offersGuide
          ? "dinoDriverSetupDetail"
          : offersDownload
            ? "dinoDriverSetupDetailBoth"
            : "dinoDriverSetupDetailDotNet35",
      ),
      buttons: [...links.map(({ key }) => text(key)), text("commonOk")],
      defaultButton: links.length,
      cancelButton: links.length,
    });
    assertCurrent();
    const link = links[pressed];
    if (!link) return;
    try {
      await app.openExternal(link.url);
    } catch (error) {
      log.warn("Could not open Dino-Lite setup help link", { url: link.url, error: describeError(error) });
    }
  }
}

async function checkSetup(
  detectProblem: typeof detectDinoLiteSetupProblem,
): Promise<DinoLiteSetupProblem | null> {
  try {
    const setup = await detectProblem();
    if (setup) log.info("Dino-Lite Windows setup prerequisite check", setup);
    return setup;
  } catch (error) {
    log.warn("Dino-Lite Windows setup prerequisite check failed", describeError(error));
    return null;
  }
}
