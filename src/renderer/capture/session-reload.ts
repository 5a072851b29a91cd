import { unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { adoptCaptures } from "./captured-media.ts";
import { refreshSelectors } from "./selectors.ts";
import { setSessionPath } from "./session-folder.ts";

/** Updates the page from the main process's current session. */
export async function reloadSession() {
  const { captures, sessionPath } = unwrapResult(await OrbelleDesktopAPI.getSessionInfo());
  if (Array.isArray(captures)) adoptCaptures(captures);
  setSessionPath(sessionPath || state.sessionPath);
  refreshSelectors();
}
