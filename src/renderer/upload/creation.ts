// Creates a patient, a project or a folder from within the dialog, and selects the new record.
import type { IpcResult } from "../../shared/contract/index.ts";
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
import { renderPatientSelect, renderProjectSelect } from "./destination-selects.ts";
import {
  cloudBootstrapGeneration,
  currentOrganization,
  dialogState,
  selectedOrganizationId,
} from "./dialog-state.ts";
import { refreshFoldersForSelectedProject, selectUploadFolder } from "./folder-tree.ts";
import { findCreatedPatient } from "./patient-names.ts";
import { setUploadStatus, showUploadError, showUploadWarning } from "./status.ts";
import { renderCloudUploadDefaults } from "./submission-fields.ts";
import { loadCloudBootstrap } from "./workspace.ts";

/** Returns null when the request failed, or when the dialog has loaded other lists meanwhile. */
async function createRecord<Created>(
  status: TextKey,
  request: (organizationId: string | null) => Promise<IpcResult<Created>>,
): Promise<Created | null> {
  const organizationId = selectedOrganizationId();
  const isLate = cloudBootstrapGeneration.watch();
  setUploadStatus(translate(status));
  try {
    const created = unwrapResult(await request(organizationId));
    return isLate() ? null : created;
  } catch (error) {
    if (selectedOrganizationId() === organizationId) showUploadError(error);
    return null;
  }
}

/** Returns null when the user cancels or the entry is invalid. A null `patientId` asks the server for a number. */
async function askForPatientId(): Promise<{ patientId: string | null } | null> {
  const organization = currentOrganization();
  const mode = organizationPatientIdMode(organization);
  if (mode === ORGANIZATION_PATIENT_ID_MODE_ONLY_AUTOMATIC)
    return (await askToConfirm("patientLabel", "uploadConfirmAutoPatientId")) ? { patientId: null } : null;
  const isRequired = mode === ORGANIZATION_PATIENT_ID_MODE_ONLY_WITH_ID;
  const entry = await promptText({
    title: translate("newPatientButton"),
    message: translate(isRequired ? "uploadPromptPatientIdRequired" : "uploadPromptPatientId"),
    defaultValue: dialogState.typedPatientId,
  });
  if (entry === null) return null;
  dialogState.typedPatientId = entry;
  const { id, error } = normalizeCustomPatientId(entry, organization);
  if (!error) return { patientId: id };
  showUploadWarning(entry.trim() ? "uploadPatientIdValidationError" : "uploadPatientIdRequired");
  return null;
}

const askForName = async (message: TextKey) => (await promptText({ message: translate(message) }))?.trim();

function selectPatient(patientId: string | undefined) {
  renderPatientSelect(patientId);
  renderCloudUploadDefaults({ forcePatientName: true });
  refreshUploadAvailability();
}

export async function createPatientFlow() {
  const entry = await askForPatientId();
  if (!entry) return;
  // The previous patient is certainly the wrong one, also when the creation or the reload fails.
  selectPatient(undefined);
  const patient = await createRecord("uploadCreatingPatient", async (organizationId) => {
    const response = await OrbelleDesktopAPI.createPatient({ organizationId, ...entry });
    // Another computer may have created the patient since the list was loaded.
    if (!response.ok && response.details?.code === "APP_ERROR_PATIENT_EXISTS") await loadCloudBootstrap();
    return response;
  });
  if (patient) dialogState.typedPatientId = "";
  if (!patient || !(await loadCloudBootstrap())) return;
  selectPatient(findCreatedPatient(state.cloud.patients, patient)?.id);
  setUploadStatus(translate("uploadPatientCreated"));
}

export async function createProjectFlow() {
  const name = await askForName("uploadPromptProjectName");
  if (!name) return;
  const project = await createRecord("uploadCreatingProject", (organizationId) =>
    OrbelleDesktopAPI.createProject({ organizationId, name, type: "DIAGNOSIS_COLLECTION" }),
  );
  if (!project || !(await loadCloudBootstrap())) return;
  renderProjectSelect(project.id);
  if (await refreshFoldersForSelectedProject({ persistProject: true }))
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
  if (!folder || dom.projectSelect.value !== projectId || !(await refreshFoldersForSelectedProject())) return;
  setUploadStatus(translate("uploadFolderCreated"));
  await selectUploadFolder(folder.id);
}
