import { registerHelpDialogEvents } from "./help.ts";
import { registerLicensesDialogEvents } from "./licenses.ts";
import { registerLocalSignInEvents } from "./local-sign-in.ts";
import { registerMessageDialogEvents } from "./messages.ts";
import { registerUpdateDialogEvents } from "./update.ts";

export function registerDialogEvents() {
  registerMessageDialogEvents();
  registerHelpDialogEvents();
  registerLicensesDialogEvents();
  registerLocalSignInEvents();
  registerUpdateDialogEvents();
}
