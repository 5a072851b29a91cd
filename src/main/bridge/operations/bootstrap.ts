/*
 * Collects the start data of the page from the services and the shared state. The camera list is
 * the only awaited step; the rest is read directly once it is there. The session is also logged,
 * in a reduced form that leaves out the token and most of the email address.
 */
import type { Shell } from "@vistrel/shell";
import type { AppBootstrapData, AuthSession } from "../../../shared/contract/index.ts";
import { isCameraOperationSupersededError } from "../../camera/camera-operation-error.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { safeString } from "../../foundation/utils.ts";
import { requireServices } from "../../runtime/services.ts";
import { sharedState } from "../../runtime/state.ts";

const log = createLogger("main:ipc");

/** Everything that the page needs to start, in one response. */
export async function collectBootstrapData(shell: Shell): Promise<AppBootstrapData> {
  const { camera, settings, cloud, config } = requireServices();
  // Taken before the camera list is awaited, so these three values are those from the start of the
  // request.
  const { capturePosition, openSubmission, chosenCamera } = sharedState;
  const cameras = await camera.listCameras().catch((error) => {
    // For example when the user refreshes the cameras before the page has this response.
    if (isCameraOperationSupersededError(error)) return camera.scannedCameras();
    // Other failures reject the whole bootstrap, and the page gets an error envelope instead of
    // partial data.
    throw error;
  });
  const auth = cloud.getSession();
  log.info("IPC app:bootstrap returning auth state", authSessionLogPayload(auth, cloud.getSessionToken()));
  // The selected key is found by comparing device ids with the fresh list, so it is null when the
  // chosen camera is no longer listed.
  return {
    diagnostics: camera.diagnostics(),
    cameras,
    session: camera.capture.sessions.sessionInfo(),
    position: capturePosition,
    openSubmission,
    selectedCameraKey: cameras.find(({ deviceId }) => deviceId === chosenCamera?.deviceId)?.key ?? null,
    appVersion: shell.version,
    httpUserAgent: "",
    config,
    settings: settings.get(),
    auth,
    localRuntime: sharedState.localRuntime,
  };
}

/**
 * Describes the session for the log without its secrets. The token appears only as its presence
 * and its trimmed length, and the user's name only as present or not.
 */
function authSessionLogPayload(session: AuthSession, token: string) {
  // An email that starts with "info" is logged as "in***". An empty one stays empty, which keeps a
  // missing email recognizable.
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
