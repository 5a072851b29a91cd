import type { ConfirmDialogRequest } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";

/** Opens the dialog modally, unless it is already open. */
export function openDialog(dialog: HTMLDialogElement) {
  if (!dialog.open) dialog.showModal();
}

export function showErrorDialog(title: string, message: string) {
  dom.errorDialogTitle.textContent = title || translate("errorDialogTitle");
  dom.errorDialogMessage.textContent = message;
  openDialog(dom.errorDialog);
}

/** Shows an uncaught error. */
export function showUnhandledRendererError(error: unknown) {
  const message = mapFriendlyApiError(error);
  if (dom.uploadDialog.open) {
    dom.uploadStatus.textContent = message;
    dom.uploadStatus.classList.add("problem");
  } else showErrorDialog("", message);
}

/** Shows a message box with OK and Cancel; resolves to true for OK. */
export async function askToConfirm(
  title: TextKey,
  message: TextKey,
  params: Record<string, string | number> = {},
  options: Pick<ConfirmDialogRequest, "defaultToCancel"> = {},
): Promise<boolean> {
  const question = { title: translate(title), message: translateWithParams(message, "", params).trim() };
  return unwrapResult(await OrbelleDesktopAPI.showConfirmDialog({ ...question, ...options }));
}

/** Prompts for one line of text. Resolves to the untrimmed text, or to null when the user cancels. */
export function promptText(question: {
  title?: string;
  message: string;
  placeholder?: string;
  defaultValue?: string;
}): Promise<string | null> {
  const { textPromptDialog: dialog, textPromptInput: input } = dom;
  dom.textPromptTitle.textContent = question.title || translate("promptDialogTitle");
  dom.textPromptMessage.textContent = question.message;
  input.placeholder = question.placeholder ?? "";
  input.value = question.defaultValue ?? "";
  // Escape closes the dialog without changing this value.
  dialog.returnValue = "cancel";
  openDialog(dialog);
  input.select();
  return new Promise((resolve) => {
    const answer = () => resolve(dialog.returnValue === "ok" ? input.value : null);
    dialog.addEventListener("close", answer, { once: true });
  });
}

export function registerMessageDialogEvents() {
  dom.errorDialogOkButton.addEventListener("click", () => dom.errorDialog.close());
  dom.textPromptConfirmButton.addEventListener("click", () => dom.textPromptDialog.close("ok"));
  dom.textPromptCancelButton.addEventListener("click", () => dom.textPromptDialog.close("cancel"));
  dom.textPromptInput.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    dom.textPromptDialog.close("ok");
  });
}
