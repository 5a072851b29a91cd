/*
 * Answers session requests and keeps the page's position and open submission in the shared state,
 * where the bootstrap response finds them again. Starting a session also hands the temporary
 * captures of the previous one to the pending uploads.
 */
import { requireServices } from "../../runtime/services.ts";
import { setTemporaryCaptureCloseState, sharedState } from "../../runtime/state.ts";
import type { Handlers } from "../gate.ts";

const sessions = () => requireServices().camera.capture.sessions;

export function sessionHandlers() {
  return {
    "session:info": () => sessions().sessionInfo(),
    "session:new": (openSubmission) => {
      // Has to be read before startNewSession, because afterwards sessionInfo describes the new
      // session.
      const { captures } = sessions().sessionInfo();
      const next = sessions().startNewSession(openSubmission);
      // A page that crashes before it sends the new position would continue at the previous patient's.
      sharedState.capturePosition = null;
      sharedState.openSubmission = openSubmission ?? null;
      const temporary = captures.filter(({ storageMode }) => storageMode === "temporary");
      // Takes only the temporary captures: of one "temporary" and two "session" captures, it gets
      // one.
      requireServices().cloud.pendingUploads.takeOver(temporary);
      return next;
    },
    "session:open-folder": () => sessions().openSessionFolder(),
    "session:open-existing-folder": () => sessions().openExistingSessionFolder(),
    "session:position": (position) => {
      // A missing position clears the stored one.
      sharedState.capturePosition = position ?? null;
      return { applied: true };
    },
    "session:temporary-close-state": (state) => {
      setTemporaryCaptureCloseState(state);
      return { applied: true };
    },
  } satisfies Partial<Handlers>;
}
