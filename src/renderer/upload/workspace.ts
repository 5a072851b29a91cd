// Loads an organization's patients, projects and permissions into the dialog.
import type { CloudBootstrapResult } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { refreshUploadAvailability } from "./controls.ts";
import {
  initialProjectId,
  renderOrganizationSelect,
  renderPatientSelect,
  renderProjectSelect,
} from "./destination-selects.ts";
import {
  cloudBootstrapGeneration,
  cloudFolderGeneration,
  dialogState,
  isDestinationLocked,
  selectedOrganizationId,
  selectedPatient,
} from "./dialog-state.ts";
import { clearFolderTree, refreshFoldersForSelectedProject } from "./folder-tree.ts";
import {
  persistOrganizationSelection,
  persistProjectSelection,
  rememberedProjectId,
} from "./remembered-destination.ts";
import { setUploadStatus, showUploadMetadataError, showUploadWarning } from "./status.ts";
import { renderCloudUploadDefaults } from "./submission-fields.ts";

/**
 * The choice in the lists that were shown last. An expired sign-in or a failed load clears the lists, and the next load
 * of the same lists restores the patient. The project is remembered in the settings.
 */
const chosen = { userEmail: "", organizationId: null as string | null, patientId: "" };

const currentUserEmail = () => (state.auth.user?.email ?? "").toLowerCase();

/** Whether another user has signed in since the lists were loaded. Some sign-ins tell no email address. */
export function areListsOfAnotherUser(): boolean {
  const emails = [chosen.userEmail, currentUserEmail()];
  return emails[0] !== emails[1] && !emails.includes("");
}

/** For the next examination. */
export function forgetPatient() {
  chosen.patientId = "";
  dialogState.requestedPatientId = null;
  renderPatientSelect();
}

/** Empties everything that depends on the organization. */
function clearUploadMetadata() {
  const areListsShown = state.cloud.userPermissions !== undefined;
  if (areListsShown) chosen.patientId = dom.patientSelect.value;
  dialogState.cloudMetadataReady = false;
  dialogState.cloudFoldersLoading = false;
  cloudFolderGeneration.advance();
  Object.assign(state.cloud, {
    patients: [],
    projects: [],
    userPermissions: undefined,
    foldersByProject: {},
  });
  clearFolderTree();
  renderPatientSelect();
  renderProjectSelect();
}

function clearOrganizations() {
  Object.assign(state.cloud, { organizations: [], selectedOrganizationId: null });
  renderOrganizationSelect(null);
}

function showWorkspace(workspace: CloudBootstrapResult) {
  const { organizations, patients, projects, userPermissions, selectedOrganizationId } = workspace;
  Object.assign(state.cloud, { organizations, patients, projects, userPermissions, selectedOrganizationId });
  renderOrganizationSelect(selectedOrganizationId);
  // For another organization, or in another user's private workspace, the same patient id is another person.
  const { patientId } = chosen;
  if (chosen.organizationId !== selectedOrganizationId || areListsOfAnotherUser()) chosen.patientId = "";
  Object.assign(chosen, { userEmail: currentUserEmail(), organizationId: selectedOrganizationId });
  renderPatientSelect(chosen.patientId);
  if (patientId && !selectedPatient()) {
    // Another user has signed in, or another computer has renamed or deleted the patient.
    dialogState.requestedPatientId = "";
    dom.submissionNameInput.value = "";
  }
  renderProjectSelect(initialProjectId(rememberedProjectId(selectedOrganizationId)));
  dialogState.cloudMetadataReady = true;
}

/** Returns false when the load failed or was overtaken; a failure is shown in the status line. */
export async function loadCloudBootstrap(
  organizationId = selectedOrganizationId() ??
    chosen.organizationId ??
    state.settings.uploadLastOrganizationId,
  { renderDefaults = true, persistOrganization = false, newProjectId = "" } = {},
): Promise<boolean> {
  if (isDestinationLocked()) return false;
  const isLate = cloudBootstrapGeneration.begin();
  dialogState.cloudBootstrapLoading = true;
  clearUploadMetadata();
  // The user has chosen another organization, and thus no patient yet.
  if (persistOrganization) chosen.patientId = "";
  refreshUploadAvailability();
  setUploadStatus(translate("loadingLabel"));
  try {
    if (!state.auth.authenticated) {
      clearOrganizations();
      showUploadWarning("uploadNoAuth");
      return false;
    }
    if (persistOrganization) await persistOrganizationSelection(organizationId);
    // Selects the project in this load, or in the next if this one fails.
    if (newProjectId) await persistProjectSelection(newProjectId);
    if (isLate()) return false;
    const workspace = unwrapResult(await OrbelleDesktopAPI.cloudBootstrap({ organizationId }));
    if (isLate()) return false;
    showWorkspace(workspace);
    if (!(await refreshFoldersForSelectedProject()) || isLate()) return false;
    if (renderDefaults) renderCloudUploadDefaults();
    return true;
  } catch (error) {
    if (!isLate()) showUploadMetadataError(error);
    return false;
  } finally {
    if (!isLate()) {
      dialogState.cloudBootstrapLoading = false;
      refreshUploadAvailability();
    }
  }
}
