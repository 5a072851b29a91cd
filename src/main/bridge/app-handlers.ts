/*
 * Builds the table that answers the page's requests about start data, settings, the signed-in
 * session, capillaroscopies and updates. The handlers fetch the services when a request comes in,
 * so the table can be built before the services exist. A handler's return value answers the
 * caller, while sendToPage tells the page about changes and about requests to open something.
 * Changes to the settings pass through updateSettings, which removes the fields that this channel
 * may not set.
 */
import { resolve } from "node:path";
import type { Shell } from "@vistrel/shell";
import type { AppSettings, AuthSession, LanguageCode } from "../../shared/contract/index.ts";
import { sharedState } from "../app/state.ts";
import { getPendingUpdate, openUpdateDownload, skipUpdateVersion } from "../app/updates.ts";
import { createLogger } from "../foundation/app-logger.ts";
import { defaultSessionBaseFolder } from "../foundation/session-utils.ts";
import { QUALITY_ASSESSMENT_BENCHMARK_VERSION } from "../foundation/settings/app-settings.ts";
import { mainText } from "../foundation/texts/index.ts";
import { safeString } from "../foundation/utils.ts";
import { sendToPage } from "./events.ts";
import type { Handlers } from "./gate.ts";
import { requireServices } from "./services.ts";

const log = createLogger("main:ipc");

/**
 * With satisfies, the handlers are checked against the contract, while the returned type still
 * names just the channels found here.
 */
export function appHandlers(shell: Shell, language: LanguageCode) {
  return {
    "app:bootstrap": async () => {
      const { camera, settings, cloud, config } = requireServices();
      // Listing comes first, so the diagnostics, session and settings in the answer are read after
      // it has finished. If it rejects, the whole start request fails.
      const cameras = await camera.listCameras();
      const auth = cloud.getSession();
      log.info(
        "IPC app:bootstrap returning auth state",
        authSessionLogPayload(auth, cloud.getSessionToken()),
      );
      return {
        diagnostics: camera.diagnostics(),
        cameras,
        session: camera.capture.sessions.sessionInfo(),
        appVersion: shell.version || "dev",
        httpUserAgent: "",
        config,
        settings: settings.get(),
        auth,
        localRuntime: sharedState.localRuntime,
      };
    },

    "settings:get": () => requireServices().settings.get(),
    "settings:update": (changes) => updateSettings(changes ?? {}),
    "settings:default-session-folder": () => ({ defaultFolder: defaultSessionBaseFolder(shell) }),
    "settings:choose-default-session-folder": async () => {
      // The dialog starts in the first folder that is not empty: the chosen default, then the last
      // session's folder, then the program's own default.
      const { defaultSessionFolder, lastSessionFolderPath } = requireServices().settings.get();
      const folder = await shell.dialogs.openFolder({
        parent: sharedState.mainWindow ?? undefined,
        title: mainText(language, "chooseDefaultSessionFolderTitle"),
        startPath: defaultSessionFolder || lastSessionFolderPath || defaultSessionBaseFolder(shell),
      });
      // A dialog closed without a choice is no failure: ok stays true, cancelled is true and
      // folder is null. The chosen folder is only returned here, not stored.
      return { ok: true, cancelled: !folder, folder: folder ? resolve(folder) : null };
    },

    "auth:get-session": () => requireServices().cloud.getSession(),
    "auth:local-setup-status": () => ({ setupRequired: false }),
    "auth:logout": () => requireServices().cloud.getSession(),
    "proxy:get": () => requireServices().proxy.getSettings(),

    "ui:create-capillaroscopy-with-camera": (request) => {
      const organizationId = textOrNull(request?.organizationId);
      const projectId = textOrNull(request?.projectId);
      const folderId = textOrNull(request?.folderId);
      const patientId = textOrNull(request?.patientId);
      const { settings } = requireServices();
      const { uploadPreferredProjectByOrganization, uploadPreferredFolderByProject } = settings.get();
      // The three last-used ids are overwritten even with null, while a preferred entry is written
      // only if both of its ids are there. With organization o2, project p2 and no folder, the
      // first map gains o2: p2 and the second is left out of the update. The old entries are
      // spread in first, so other organizations and projects keep theirs.
      settings.update({
        uploadLastOrganizationId: organizationId,
        uploadLastProjectId: projectId,
        uploadLastFolderId: folderId,
        ...(organizationId &&
          projectId && {
            uploadPreferredProjectByOrganization: {
              ...uploadPreferredProjectByOrganization,
              [organizationId]: projectId,
            },
          }),
        ...(projectId &&
          folderId && {
            uploadPreferredFolderByProject: { ...uploadPreferredFolderByProject, [projectId]: folderId },
          }),
      });
      sendToPage("ui:create-capillaroscopy-with-camera", { organizationId, projectId, folderId, patientId });
      return { opened: true };
    },
    "ui:load-capillaroscopy-with-camera": (request) => {
      const organizationId = textOrNull(request?.organizationId);
      const submissionId = safeString(request?.submissionId);
      // Comes before the update and the event, so a request without a submission changes nothing.
      if (!submissionId) throw new Error("submissionId is required");
      requireServices().settings.update({ uploadLastOrganizationId: organizationId });
      sendToPage("ui:load-capillaroscopy-with-camera", {
        organizationId,
        submissionId,
        finger: textOrNull(request?.finger),
        fingerSector: textOrNull(request?.fingerSector),
      });
      return { opened: true };
    },

    "ui:update-pending": () => getPendingUpdate(),
    "ui:update-action": async (request) => {
      if (request?.action === "download") return { handled: await openUpdateDownload(shell) };
      // An unknown action, or a skip without a version, is answered with handled false and not
      // with an error.
      if (request?.action !== "skip" || typeof request.version !== "string" || !request.version) {
        return { handled: false };
      }
      skipUpdateVersion(request.version);
      return { handled: true };
    },
  } satisfies Partial<Handlers>;
}

/**
 * Shortens the session for the log. Of the token only its presence and length are given, of the
 * user's name only its presence, and an e-mail that starts with "eva" becomes "ev***". An empty
 * e-mail stays empty, so the log still tells that there was none.
 */
function authSessionLogPayload(session: AuthSession, token: string) {
  const email = safeString(session.user?.email);
  return {
    authenticated: session.authenticated,
    userEmail: email && `${email.slice(0, 2)}***`,
    userNamePresent: Boolean(session.user?.name),
    tokenPresent: Boolean(token.trim()),
    tokenLength: token.trim().length,
    apiBaseUrl: session.apiBaseUrl ?? "",
    webBaseUrl: session.webBaseUrl ?? "",
    useLocalLogin: session.useLocalLogin,
  };
}

/**
 * Turns an empty result of safeString into null, so the settings and events know a single form of
 * "not given".
 */
const textOrNull = (value: unknown) => safeString(value) || null;

function updateSettings(changes: Partial<AppSettings>): AppSettings {
  const { settings } = requireServices();
  // A copy, because the deletions below would otherwise change the caller's object.
  const patch = { ...changes };
  // The user's own choice settles what the first-start benchmark would decide; nobody else may set its result.
  delete patch.qualityAssessmentBenchmarkVersion;
  delete patch.qualityAssessmentBenchmarkMaxMs;
  // Tests for the key and not its value, so switching the assessment off counts as a choice too.
  // This must follow the two deletions, which would otherwise remove the values set here.
  if ("qualityAssessmentEnabled" in patch) {
    patch.qualityAssessmentBenchmarkVersion = QUALITY_ASSESSMENT_BENCHMARK_VERSION;
    patch.qualityAssessmentBenchmarkMaxMs = null;
  }
  // The proxy has a request of its own, which also stores the password.
  for (const key of [
    "proxyMode",
    "proxyUrl",
    "proxyUsername",
    "proxyBypassRules",
    "proxyPasswordConfigured",
  ] as const) {
    // The field is dropped without an error, and the rest of the patch is still stored.
    delete patch[key];
  }
  const updated = settings.update(patch);
  log.info("Application settings updated", {
    bestMomentCaptureEnabled: updated.bestMomentCaptureEnabled,
    acquisitionCoachEnabled: updated.acquisitionCoachEnabled,
    qualityAssessmentEnabled: updated.qualityAssessmentEnabled,
    customHandsFreeShortcutCount: Object.keys(updated.handsFreeShortcuts).length,
  });
  // Sent after storing and with the complete settings, so a listener need not merge a patch of its
  // own.
  sendToPage("settings:changed", { settings: updated, source: "settings:update" });
  return updated;
}
