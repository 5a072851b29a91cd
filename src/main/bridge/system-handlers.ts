import { join, resolve } from "node:path";
import type { Shell } from "@vistrel/shell";
import type { LanguageCode, LocalConfigSnapshot } from "../../shared/contract/index.ts";
import { getLanguage } from "../app/language.ts";
import { defaultLocalStorageDataDir } from "../app/later-services.ts";
import { sharedState } from "../app/state.ts";
import { createLogger } from "../foundation/app-logger.ts";
import { saveUserLocalStorageDataDir } from "../foundation/configuration/app-config.ts";
import { captureSentryException } from "../foundation/sentry-service.ts";
import { mainText } from "../foundation/texts/index.ts";
import { isSafeExternalProtocol, parseUrl, safeString } from "../foundation/utils.ts";
import type { Handlers } from "./gate.ts";
import { readLicense } from "./licenses.ts";
import { requireServices } from "./services.ts";
import { exportSupportDiagnostics } from "./support-report.ts";

const log = createLogger("main:ipc");

export function systemHandlers(shell: Shell, language: LanguageCode) {
  const parent = () => sharedState.mainWindow ?? undefined;
  const licenseRoot = join(shell.folders.application, "dist/page/licenses");

  return {
    "cloud:view:open": (request) => {
      log.info("Cloud view requested (no-op in embedded mode)", { url: request?.url ?? null });
      return { opened: true };
    },
    "cloud:view:open-submission": (request) => ({
      opened: true,
      url: submissionAddress(safeString(request?.submissionId)),
    }),
    // The program shows no embedded web application yet, so no page has any of these ids.
    "cloud:view:register-webview": () => ({ registered: false }),
    "cloud:view:navigation-complete": () => ({ accepted: false }),
    "cloud:view:navigate": () => ({ ok: false }),
    "cloud:view:open-devtools": () => ({
      opened: false,
      reason: shell.installed ? "development-only" : "webview-not-found",
    }),

    "system:open-devtools": () => {
      if (!shell.installed) sharedState.mainWindow?.contents.openDevTools();
      return undefined;
    },
    "system:open-external-url": async (request) => {
      const url = parseUrl(request?.url);
      if (!url) return { opened: false, reason: "invalid-url" };
      if (!isSafeExternalProtocol(url.protocol)) return { opened: false, reason: "unsafe-protocol" };
      await shell.openExternal(url.href);
      return { opened: true };
    },
    "licenses:read": async (request) => ({
      text: await readLicense(licenseRoot, shell.folders, request?.path ?? ""),
    }),
    "support:export-diagnostics": () => exportSupportDiagnostics(shell, getLanguage(shell)),

    "sentry:capture-client-error": (report) => {
      const error = new Error(report?.message || "Renderer client error");
      if (report?.stack) error.stack = report.stack;
      const captured = captureSentryException(error, {
        scope: `renderer:${report?.type || "error"}`,
        extra: {
          source: report?.source ?? "",
          fileName: report?.fileName ?? "",
          lineNumber: report?.lineNumber ?? 0,
          columnNumber: report?.columnNumber ?? 0,
        },
      });
      return { captured };
    },

    "dialog:confirm": async (request) => {
      const message = safeString(request?.message);
      if (!message) return false;
      const current = getLanguage(shell);
      const answer = await shell.dialogs.message({
        parent: parent(),
        type: "warning",
        title: safeString(request?.title) || mainText(current, "commonConfirm"),
        message,
        buttons: [mainText(current, "commonOk"), mainText(current, "commonCancel")],
        defaultButton: 0,
        cancelButton: 1,
      });
      return answer === 0;
    },
    "dialog:warning": async (request) => {
      const current = getLanguage(shell);
      await shell.dialogs.message({
        parent: parent(),
        type: "warning",
        title: safeString(request?.title) || mainText(current, "commonWarning"),
        message: safeString(request?.message) || mainText(current, "commonUnexpectedError"),
        detail: safeString(request?.detail),
        buttons: [mainText(current, "commonOk")],
      });
      return { shown: true };
    },

    "local:database-choose-data-dir": async () => {
      const current = resolve(currentStorageFolder(shell));
      const folder = await shell.dialogs.openFolder({
        parent: parent(),
        title: mainText(language, "localDatabaseChooseDataDirTitle"),
        startPath: current,
      });
      if (!folder) return { ok: false, message: "cancelled", dataDir: null, restartRequired: false };
      const dataDir = saveUserLocalStorageDataDir(folder);
      if (sharedState.appConfig) {
        sharedState.appConfig = { ...sharedState.appConfig, localStorageDataDir: dataDir };
      }
      const restartRequired = !isSameFolder(current, resolve(dataDir));
      const message = restartRequired ? "database-data-dir-updated" : "database-data-dir-unchanged";
      return { ok: true, message, dataDir, restartRequired };
    },
    "local:show-config": () => getLocalConfigSnapshot(),
    "local:save-config": (request) => {
      const folder = safeString(request?.localStorageDataDir);
      if (folder) saveUserLocalStorageDataDir(folder);
      restart(shell);
      return getLocalConfigSnapshot();
    },
    "local:restart-app": () => {
      restart(shell);
      return { restarted: true };
    },
    "app:quit": () => {
      shell.quit();
      return { ok: true };
    },
  } satisfies Partial<Handlers>;
}

/** The shut-down starts the program again, unless the user keeps the window open to save captures. */
function restart(shell: Shell): void {
  sharedState.restartRequested = true;
  shell.quit();
}

function submissionAddress(submissionId: string): string {
  const { config, settings } = requireServices();
  const base = new URL(config.webApplicationURL);
  if (!submissionId) return config.webApplicationURL;
  const id = encodeURIComponent(submissionId);
  const workspace = encodeURIComponent(safeString(settings.get().uploadLastOrganizationId) || "private");
  const template = safeString(config.webSubmissionPathTemplate) || "_/{workspaceId}/submissions/{id}";
  const path = template
    .replace(/\{id\}|\{submissionId\}|\$submission_id|\$submissionId/g, () => id)
    .replace(/\{workspaceId\}|\{organizationId\}|\$workspace_id|\$organization_id/g, () => workspace);
  base.pathname = base.pathname.replace(/\/?$/, "/") + path.replace(/^\/+/, "");
  return base.href;
}

function currentStorageFolder(shell: Shell): string {
  return (
    sharedState.localRuntime?.storageDataDir ||
    sharedState.appConfig?.localStorageDataDir ||
    defaultLocalStorageDataDir(shell)
  );
}

const isSameFolder = (a: string, b: string) =>
  process.platform === "win32" ? a.toLowerCase() === b.toLowerCase() : a === b;

function getLocalConfigSnapshot(): LocalConfigSnapshot {
  const config = sharedState.appConfig;
  return {
    localStorageDataDir: config?.localStorageDataDir ?? "",
    localPostgresDir: config?.localPostgresDir ?? "",
    localApiRuntime: config?.localApiRuntime ?? "",
    localApiJarPath: config?.localApiJarPath ?? "",
    localApiExecutablePath: config?.localApiExecutablePath ?? "",
    localApiConfigPath: config?.localApiConfigPath ?? "",
    localJavaHome: config?.localJavaHome ?? "",
    localWebAppDir: config?.localWebAppDir ?? "",
    localDocxTemplateRendererDir: config?.localDocxTemplateRendererDir ?? "",
  };
}
