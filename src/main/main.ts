import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { createShell } from "@vistrel/shell";
import manifest from "../../package.json" with { type: "json" };
import { startApplication } from "./app/application.ts";
import { resolveAppIconPath } from "./app/splash.ts";
import { replaceTimeZoneFile } from "./foundation/time-zone.ts";
import { APP_ORIGIN } from "./schemes/app-scheme.ts";

const applicationFolder = fileURLToPath(new URL("..", import.meta.url));

replaceTimeZoneFile();

const shell = createShell({
  name: manifest.productName,
  version: manifest.version,
  applicationFolder,
  origin: APP_ORIGIN,
  // On the site of local mode's web application.
  browserOrigin: "https://app.vistrel.localhost",
  icon: resolveAppIconPath(applicationFolder),
  font: ["400", "600"].flatMap((weight) =>
    ["latin", "latin-ext"].map((letters) => ({
      weight,
      file: join(applicationFolder, `dist/page/fonts/ibm-plex-sans-${letters}-${weight}-normal.woff2`),
    })),
  ),
});

const selfCheckAt = process.argv.indexOf("--windows-native-smoke-test");
if (selfCheckAt >= 0) {
  const { runSelfCheck } = await import("./self-check/self-check.ts");
  shell.exit(await runSelfCheck(shell, process.argv[selfCheckAt + 1] ?? "", process.argv));
}
await startApplication(shell);
