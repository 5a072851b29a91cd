// The account panel of the capture screen, with sign-in and sign-out.
import type { AuthSession, AuthUser } from "../../shared/contract/index.ts";
import { retryAfterSignIn } from "../capture/direct-upload.ts";
import { endCapillaroscopy } from "../cloud/finish.ts";
import { setUiMode } from "../cloud/ui-mode.ts";
import { avatarUrlFromRemote, fallbackAvatarDataUrl } from "../core/addresses.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import { promptLocalLogin } from "../dialogs/local-sign-in.ts";
import { refreshUploadAvailability } from "./controls.ts";
import { dialogState } from "./dialog-state.ts";
import { showUploadWarning } from "./status.ts";
import { loadCloudBootstrap } from "./workspace.ts";

/** After this time the Login button works again, in case the user has closed the browser's sign-in page. */
const LOGIN_RETRY_MS = 2500;

function renderProfile(user: AuthUser | null) {
  const name = safeString(user?.name);
  const email = safeString(user?.email);
  const avatarUrl = safeString(user?.avatarURL);
  const initials = fallbackAvatarDataUrl(name, email);
  // After a sign-in with a password, the name is the e-mail address.
  const distinct = new Set([name, email].filter(Boolean));
  dom.authUser.textContent = [...distinct].join(" | ") || translate("authIn");
  dom.authUser.title = dom.authUser.textContent;
  dom.authAvatar.onerror = () => {
    dom.authAvatar.onerror = null;
    dom.authAvatar.src = initials;
  };
  dom.authAvatar.src = avatarUrl ? avatarUrlFromRemote(avatarUrl) : initials;
}

export function renderAuthSection() {
  const { authenticated, user } = state.auth;
  dom.authStatus.textContent = translate(authenticated ? "authIn" : "authOut");
  dom.authProfile.classList.toggle("hidden", !authenticated);
  dom.loginButton.classList.toggle("hidden", authenticated);
  dom.loginButton.disabled = authenticated;
  dom.logoutButton.classList.toggle("hidden", !authenticated);
  dom.logoutButton.disabled = !authenticated;
  if (authenticated) renderProfile(user);
  else {
    dom.authAvatar.removeAttribute("src");
    dom.authUser.textContent = "";
  }
  refreshUploadAvailability();
}

export function showAuthSession(session: AuthSession) {
  state.auth = session;
  renderAuthSection();
  retryAfterSignIn();
}

export function handleAuthSessionChanged(session: AuthSession) {
  showAuthSession(session);
  // An opening dialog loads the lists itself, for the organization that was requested.
  if (!dialogState.uploadDialogOpening) void loadCloudBootstrap();
}

async function signInWithBrowser(): Promise<AuthSession> {
  dom.authStatus.textContent = translate("authOpeningLogin");
  const timer = setTimeout(() => (dom.loginButton.disabled = state.auth.authenticated), LOGIN_RETRY_MS);
  try {
    return unwrapResult(await OrbelleDesktopAPI.login({}));
  } finally {
    clearTimeout(timer);
  }
}

/** Never throws: a failure is shown in the account panel. */
export async function doLogin() {
  dom.loginButton.disabled = true;
  try {
    const session = await (state.auth.useLocalLogin ? promptLocalLogin() : signInWithBrowser());
    if (session) showAuthSession(session);
    else dom.authStatus.textContent = translate("authLoginCancelled");
  } catch (error) {
    dom.authStatus.textContent = `${translate("loginError")}: ${mapFriendlyApiError(error)}`;
  } finally {
    dom.loginButton.disabled = state.auth.authenticated;
  }
}

/** Starts the sign-in if necessary, with a warning in the upload dialog. Returns whether the user is signed in. */
export async function ensureSignedIn(): Promise<boolean> {
  if (state.auth.authenticated) return true;
  showUploadWarning("uploadNoAuth");
  await doLogin();
  return state.auth.authenticated;
}

/** Closes the patient's record first, since no photo can be stored in it afterwards. */
export async function doLogout() {
  const logOut = async () => handleAuthSessionChanged(unwrapResult(await OrbelleDesktopAPI.logout()));
  if (!state.activeCaptureSubmission) return logOut();
  // The wait for running uploads can take some seconds.
  dom.logoutButton.disabled = true;
  try {
    await endCapillaroscopy(async () => {
      await logOut();
      void setUiMode("cloud");
    });
  } finally {
    renderAuthSection();
  }
}
