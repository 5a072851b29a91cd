import { registerHelpDialogEvents } from "./help.ts";
import { registerLicensesDialogEvents } from "./licenses.ts";
import { registerMessageDialogEvents } from "./messages.ts";
import { registerUpdateDialogEvents } from "./update.ts";

export function registerDialogEvents() {
  registerMessageDialogEvents();
  registerHelpDialogEvents();
  registerLicensesDialogEvents();
  registerUpdateDialogEvents();
}
