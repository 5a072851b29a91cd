/*
 * Exports diagnostics through the desktop API and reports progress, failure, cancellation or the
 * resulting path in the dialog's status text.
 */
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { runUiAction } from "../core/utilities.ts";

export async function exportDiagnostics() {
  const status = dom.diagnosticsExportStatus;
  status.textContent = translate("diagnosticsExporting");
  // unwrapResult runs inside the action so that an error it throws is handled by runUiAction like
  // a failed call.
  const result = await runUiAction(async () => unwrapResult(await OrbelleDesktopAPI.exportDiagnostics()), {
    buttons: [dom.exportDiagnosticsButton, dom.settingSaveButton, dom.settingCancelButton],
    title: translate("diagnosticsExportFailedTitle"),
    message: translate("diagnosticsExportFailedMessage"),
    onError: () => {
      status.textContent = translate("diagnosticsExportFailedStatus");
    },
  });
  // onError has already replaced the progress text.
  if (!result.ok) return;
  const { cancelled, filePath } = result.value;
  status.textContent = cancelled
    ? translate("diagnosticsExportCancelled")
    : translateWithParams("diagnosticsExported", "", { path: filePath ?? "" });
}
