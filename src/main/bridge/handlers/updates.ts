/*
 * Reports the pending update to the page and passes the user's choice about it to the update code.
 */
import type { Shell } from "@vistrel/shell";
import { getPendingUpdate, handleUpdateAction } from "../../updates/updates.ts";
import type { Handlers } from "../gate.ts";

export function updatesHandlers(shell: Shell) {
  return {
    "ui:update-pending": () => getPendingUpdate(),
    "ui:update-action": (request) => handleUpdateAction(shell, request),
  } satisfies Partial<Handlers>;
}
