// The two dialogs of local accounts: sign-in, and the creation of the first administrator.
import type { AuthSession } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { checkField } from "../core/field-problem.ts";
import { emitPageEvent } from "../core/page-events.ts";
import { state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import { openDialog } from "./messages.ts";

const SUCCESS = "success";

/** Shows the state of a dialog's form. Its buttons are disabled while a request is pending. */
function showFormState(status: HTMLElement, kind: "idle" | "pending" | "failed", text = "") {
  status.textContent = text;
  status.classList.toggle("problem", kind !== "pending");
  // On a small screen, the form scrolls.
  status.scrollIntoView({ block: "nearest" });
  for (const button of status.closest("form")!.querySelectorAll("button"))
    button.disabled = kind === "pending";
}

function focusForRetyping(password: HTMLInputElement) {
  password.focus();
  password.select();
}

async function adoptSession(session: AuthSession, dialog: HTMLDialogElement) {
  state.auth = session;
  dialog.close(SUCCESS);
  await emitPageEvent("authChanged");
}

/** Resolves to the new session, or to undefined when the user closes the dialog. */
export function promptLocalLogin(): Promise<AuthSession | undefined> {
  const { localLoginDialog: dialog, localLoginEmail: email, localLoginPassword: password } = dom;
  if (!dialog.open) {
    showFormState(dom.localLoginStatus, "idle");
    email.value = safeString(state.auth.user?.email);
    email.nextElementSibling!.textContent = "";
    // Escape closes the dialog without changing this value.
    dialog.returnValue = "cancel";
    openDialog(dialog);
    (email.value ? password : email).focus();
  }
  return new Promise((resolve) => {
    const answer = () => resolve(dialog.returnValue === SUCCESS ? state.auth : undefined);
    dialog.addEventListener("close", answer, { once: true });
  });
}

async function submitLocalLogin() {
  if (!checkField(dom.localLoginEmail, translate("emailInvalid"))) return;
  const status = dom.localLoginStatus;
  const email = dom.localLoginEmail.value.trim();
  const password = dom.localLoginPassword.value;
  if (!email || !password) return showFormState(status, "failed", translate("localLoginBothFieldsRequired"));
  showFormState(status, "pending", translate("localLoginSubmitting"));
  try {
    // Also after Escape has closed the dialog: the main process is signed in, so the page must be too.
    await adoptSession(
      unwrapResult(await OrbelleDesktopAPI.login({ email, password })),
      dom.localLoginDialog,
    );
  } catch (error) {
    showFormState(status, "failed", mapFriendlyApiError(error));
    focusForRetyping(dom.localLoginPassword);
  }
}

/** Asks for the first administrator, at most once per run, when the local database has no user yet. */
export async function maybeOfferLocalFirstSetup() {
  if (state.localFirstSetupPrompted || !state.auth.useLocalLogin || state.auth.authenticated) return;
  try {
    const { setupRequired, previousStorageDataDir } = unwrapResult(
      await OrbelleDesktopAPI.getLocalSetupStatus(),
    );
    if (!setupRequired) return;
    state.localFirstSetupPrompted = true;
    dom.localFirstSetupPrevious.classList.toggle("hidden", !previousStorageDataDir);
    dom.localFirstSetupPreviousFolder.textContent = previousStorageDataDir;
    showLocalFirstSetupDialog();
  } catch (error) {
    console.warn("Could not read the local setup status", error);
  }
}

function showLocalFirstSetupDialog() {
  dom.localFirstSetupForm.reset();
  showFormState(dom.localFirstSetupStatus, "idle");
  openDialog(dom.localFirstSetupDialog);
  dom.localFirstSetupName.focus();
}

function clearFirstSetupPasswords() {
  dom.localFirstSetupPassword.value = "";
  dom.localFirstSetupPasswordConfirm.value = "";
}

async function submitLocalFirstSetupFromUi() {
  if (!checkField(dom.localFirstSetupEmail, translate("emailInvalid"))) return;
  const status = dom.localFirstSetupStatus;
  const name = dom.localFirstSetupName.value.trim();
  const email = dom.localFirstSetupEmail.value.trim();
  const password = dom.localFirstSetupPassword.value;
  if (!name || !email || !password)
    return showFormState(status, "failed", translate("localLoginBothFieldsRequired"));
  if (password !== dom.localFirstSetupPasswordConfirm.value)
    return showFormState(status, "failed", translate("localFirstSetupPasswordMismatch"));
  showFormState(status, "pending", translate("localFirstSetupSubmitting"));
  try {
    const session = unwrapResult(await OrbelleDesktopAPI.createFirstLocalUser({ name, email, password }));
    status.textContent = translate("localFirstSetupCompleted");
    await adoptSession(session, dom.localFirstSetupDialog);
  } catch (error) {
    showFormState(status, "failed", mapFriendlyApiError(error));
    clearFirstSetupPasswords();
    focusForRetyping(dom.localFirstSetupPassword);
  }
}

/** Restarts the program on the storage folder that has the user's records. */
async function returnToPreviousFolder() {
  const status = dom.localFirstSetupStatus;
  showFormState(status, "pending");
  try {
    const localStorageDataDir = dom.localFirstSetupPreviousFolder.textContent;
    unwrapResult(await OrbelleDesktopAPI.saveLocalConfig({ localStorageDataDir }));
  } catch (error) {
    showFormState(status, "failed", mapFriendlyApiError(error));
  }
}

function onSubmit(form: HTMLFormElement, submit: () => Promise<void>) {
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    void submit();
  });
}

export function registerLocalSignInEvents() {
  onSubmit(dom.localLoginForm, submitLocalLogin);
  dom.localLoginCancelButton.addEventListener("click", () => dom.localLoginDialog.close("cancel"));
  dom.localLoginDialog.addEventListener("close", () => {
    dom.localLoginPassword.value = "";
  });

  onSubmit(dom.localFirstSetupForm, submitLocalFirstSetupFromUi);
  dom.localFirstSetupReturnButton.addEventListener("click", () => void returnToPreviousFolder());
  dom.localFirstSetupCancelButton.addEventListener("click", () => dom.localFirstSetupDialog.close("cancel"));
  dom.localFirstSetupDialog.addEventListener("close", () => {
    clearFirstSetupPasswords();
    // Local mode cannot be used without an account.
    if (dom.localFirstSetupDialog.returnValue !== SUCCESS) void OrbelleDesktopAPI.quitApp();
  });
}
