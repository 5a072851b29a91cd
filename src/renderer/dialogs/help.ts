import { dom } from "../core/dom.ts";
import { openLearningPage } from "../core/outside-links.ts";
import { state } from "../core/state.ts";
import { openDialog } from "./messages.ts";

export function showHelpDialog() {
  openDialog(dom.helpDialog);
}

export function registerHelpDialogEvents() {
  dom.openHelpButton.addEventListener("click", showHelpDialog);
  dom.helpCloseButton.addEventListener("click", () => dom.helpDialog.close());
  dom.helpLearningLink.addEventListener("click", (event) => {
    event.preventDefault();
    openLearningPage(state.settings.language);
  });
}
