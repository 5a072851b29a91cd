/*
 * Passes confirm and warning requests to the dialog operations, together with the shell they are
 * given to work with.
 */
import type { Shell } from "@vistrel/shell";
import type { Handlers } from "../gate.ts";
import { showConfirmDialog, showWarningDialog } from "../operations/dialogs.ts";

export function dialogHandlers(shell: Shell) {
  return {
    "dialog:confirm": (request) => showConfirmDialog(shell, request),
    "dialog:warning": (request) => showWarningDialog(shell, request),
  } satisfies Partial<Handlers>;
}
