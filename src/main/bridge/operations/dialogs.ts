/*
 * Shows warning boxes that belong to the main window, if there is one. One asks for OK or Cancel
 * and resolves to a boolean, the other only informs and has a single button.
 */
import type { Shell } from "@vistrel/shell";
import type { ConfirmDialogRequest, WarningDialogRequest } from "../../../shared/contract/index.ts";
import { mainText } from "../../foundation/texts/index.ts";
import { safeString } from "../../foundation/utils.ts";
import { getLanguage } from "../../runtime/language.ts";
import { sharedState } from "../../runtime/state.ts";

export async function showConfirmDialog(shell: Shell, request: ConfirmDialogRequest): Promise<boolean> {
  const message = safeString(request?.message);
  // With no message there is nothing to confirm, so no box opens and the caller gets the same
  // answer as for Cancel.
  if (!message) return false;
  const language = getLanguage(shell);
  // Buttons are numbered by their place in `buttons`: 0 is OK, 1 is Cancel. Only 0 counts as
  // consent below.
  const answer = await shell.dialogs.message({
    parent: sharedState.mainWindow ?? undefined,
    type: "warning",
    title: safeString(request?.title) || mainText(language, "commonConfirm"),
    message,
    buttons: [mainText(language, "commonOk"), mainText(language, "commonCancel")],
    defaultButton: request.defaultToCancel ? 1 : 0,
    cancelButton: 1,
  });
  return answer === 0;
}

export async function showWarningDialog(
  shell: Shell,
  request: WarningDialogRequest,
): Promise<{ shown: true }> {
  const language = getLanguage(shell);
  await shell.dialogs.message({
    parent: sharedState.mainWindow ?? undefined,
    type: "warning",
    title: safeString(request?.title) || mainText(language, "commonWarning"),
    message: safeString(request?.message) || mainText(language, "commonUnexpectedError"),
    detail: safeString(request?.detail),
    buttons: [mainText(language, "commonOk")],
  });
  return { shown: true };
}
