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
} from "./dialog-state.ts";
import { clearFolderTree, refreshFoldersForSelectedProject } from "./folder-tree.ts";
import { persistOrganizationSelection, rememberedProjectId } from "./remembered-destination.ts";
import { setUploadStatus, showUploadMetadataError, showUploadWarning } from "./status.ts";
import { renderCloudUploadDefaults } from "./submission-fields.ts";

/** Empties everything that depends on the organization. */
function clearUploadMetadata() {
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

function showWorkspace(workspace: CloudBootstrapResult, keep?: { patientId: string; projectId: string }) {
  const { organizations, patients, projects, userPermissions, selectedOrganizationId } = workspace;
  Object.assign(state.cloud, { organizations, patients, projects, userPermissions, selectedOrganizationId });
  renderOrganizationSelect(selectedOrganizationId);
  renderPatientSelect(keep?.patientId);
  renderProjectSelect(initialProjectId(keep?.projectId || rememberedProjectId(selectedOrganizationId)));
  dialogState.cloudMetadataReady = true;
}

/** Returns false when the load failed or was overtaken; a failure is shown in the status line. */
export async function loadCloudBootstrap(
  organizationId = selectedOrganizationId() ?? state.settings.uploadLastOrganizationId,
  { renderDefaults = true, persistOrganization = false } = {},
): Promise<boolean> {
  if (isDestinationLocked()) return false;
  const isLate = cloudBootstrapGeneration.begin();
  const isReload = organizationId === state.cloud.selectedOrganizationId;
  const choice = { patientId: dom.patientSelect.value, projectId: dom.projectSelect.value };
  dialogState.cloudBootstrapLoading = true;
  clearUploadMetadata();
  refreshUploadAvailability();
  setUploadStatus(translate("loadingLabel"));
  try {
    if (!state.auth.authenticated) {
      clearOrganizations();
      showUploadWarning("uploadNoAuth");
      return false;
    }
    if (persistOrganization) await persistOrganizationSelection(organizationId);
    if (isLate()) return false;
    const workspace = unwrapResult(await OrbelleDesktopAPI.cloudBootstrap({ organizationId }));
    if (isLate()) return false;
    // The server may respond for another organization, where the same patient id is another person.
    const keepsChoice = isReload && workspace.selectedOrganizationId === organizationId;
    showWorkspace(workspace, keepsChoice ? choice : undefined);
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
