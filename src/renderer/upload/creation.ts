// Creates a patient, a project or a folder from within the dialog, and selects the new record.
import type { CloudOrganization, IpcResult } from "../../shared/contract/index.ts";
import {
  normalizeCustomPatientId,
  ORGANIZATION_PATIENT_ID_MODE_ONLY_AUTOMATIC,
  ORGANIZATION_PATIENT_ID_MODE_ONLY_WITH_ID,
  organizationPatientIdMode,
} from "../../shared/organization-input-rules.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { askToConfirm, promptText } from "../dialogs/messages.ts";
import type { TextKey } from "../i18n/tables.ts";
import { refreshUploadAvailability } from "./controls.ts";
import { renderPatientSelect } from "./destination-selects.ts";
import {
  cloudBootstrapGeneration,
  currentOrganization,
  dialogState,
  selectedOrganizationId,
  uploadDialogGeneration,
} from "./dialog-state.ts";
import { refreshFoldersForSelectedProject, selectUploadFolder } from "./folder-tree.ts";
import { findCreatedPatient } from "./patient-names.ts";
import { setUploadStatus, showUploadError, showUploadWarning } from "./status.ts";
import { renderCloudUploadDefaults } from "./submission-fields.ts";
import { loadCloudBootstrap } from "./workspace.ts";

/**
 * Locks the lists, Refresh and the upload meanwhile, since the photos would be filed without the new record. Returns null
 * when the request failed, or when the dialog was closed or has loaded other lists.
 */
async function createRecord<Created>(
  status: TextKey,
  request: (organizationId: string | null) => Promise<IpcResult<Created>>,
): Promise<Created | null> {
  const organizationId = selectedOrganizationId();
  const isLate = cloudBootstrapGeneration.watch();
  const isClosed = uploadDialogGeneration.watch();
  dialogState.recordCreating = true;
  refreshUploadAvailability();
  setUploadStatus(translate(status));
  try {
    const created = unwrapResult(await request(organizationId));
    return isLate() ? null : created;
  } catch (error) {
    // Another computer may have created the patient since the list was loaded.
    if (!isClosed() && Object(error).code === "APP_ERROR_PATIENT_EXISTS") await loadCloudBootstrap();
    if (!isClosed() && selectedOrganizationId() === organizationId) showUploadError(error);
    return null;
  } finally {
    if (!isClosed()) {
      dialogState.recordCreating = false;
      refreshUploadAvailability();
    }
  }
}

/** Resolves to the typed ID, or to null when the user cancels. An empty ID asks the server for a number. */
async function askForPatientId(organization: CloudOrganization | null): Promise<string | null> {
  const mode = organizationPatientIdMode(organization);
  if (mode === ORGANIZATION_PATIENT_ID_MODE_ONLY_AUTOMATIC)
    return (await askToConfirm("patientLabel", "uploadConfirmAutoPatientId")) ? "" : null;
  const isRequired = mode === ORGANIZATION_PATIENT_ID_MODE_ONLY_WITH_ID;
  return promptText({
    title: translate("newPatientButton"),
    message: translate(isRequired ? "uploadPromptPatientIdRequired" : "uploadPromptPatientId"),
    defaultValue: dialogState.requestedPatientId ?? "",
  });
}

const askForName = async (message: TextKey) => (await promptText({ message: translate(message) }))?.trim();

export async function createPatientFlow() {
  const organization = currentOrganization();
  const entry = await askForPatientId(organization);
  if (entry === null) return;
  dialogState.requestedPatientId = entry;
  // The previous patient is certainly the wrong one, also when the ID is refused or the reload fails.
  renderPatientSelect();
  dom.submissionNameInput.value = "";
  refreshUploadAvailability();
  const { id: patientId, error } = normalizeCustomPatientId(entry, organization);
  if (error)
    return showUploadWarning(entry.trim() ? "uploadPatientIdValidationError" : "uploadPatientIdRequired");
  const patient = await createRecord("uploadCreatingPatient", (organizationId) =>
    OrbelleDesktopAPI.createPatient({ organizationId, patientId }),
  );
  if (!patient || !(await loadCloudBootstrap())) return;
  renderPatientSelect(findCreatedPatient(state.cloud.patients, patient)?.id);
  renderCloudUploadDefaults({ forcePatientName: true });
  refreshUploadAvailability();
  dialogState.requestedPatientId = null;
  setUploadStatus(translate("uploadPatientCreated"));
}

export async function createProjectFlow() {
  const name = await askForName("uploadPromptProjectName");
  if (!name) return;
  const project = await createRecord("uploadCreatingProject", (organizationId) =>
    OrbelleDesktopAPI.createProject({ organizationId, name, type: "DIAGNOSIS_COLLECTION" }),
  );
  if (project && (await loadCloudBootstrap(undefined, { newProjectId: project.id })))
    setUploadStatus(translate("uploadProjectCreated"));
}

export async function createFolderFlow() {
  const projectId = dom.projectSelect.value;
  const parentFolderId = state.cloud.selectedFolderId;
  const name = await askForName("uploadPromptFolderName");
  if (!name) return;
  const folder = await createRecord("uploadCreatingFolder", (organizationId) =>
    OrbelleDesktopAPI.createFolder({ organizationId, projectId, parentFolderId, name }),
  );
  if (!folder) return;
  // Before the reload, which keeps the selection. If the reload fails, the next load selects the remembered folder.
  void selectUploadFolder(folder.id);
  if (await refreshFoldersForSelectedProject()) setUploadStatus(translate("uploadFolderCreated"));
}
