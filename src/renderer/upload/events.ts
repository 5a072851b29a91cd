import { setUiMode } from "../cloud/ui-mode.ts";
import { dom } from "../core/dom.ts";
import { onPageEvent } from "../core/page-events.ts";
import { state } from "../core/state.ts";
import { doLogin, doLogout, handleAuthSessionChanged, renderAuthSection } from "./account.ts";
import { doUpload, retryFailedUploads } from "./actions.ts";
import { refreshUploadAvailability } from "./controls.ts";
import { createFolderFlow, createPatientFlow, createProjectFlow } from "./creation.ts";
import {
  closeUploadDialog,
  openUploadDialog,
  registerUploadCancelGuard,
  resetStartCaptureFields,
} from "./dialog.ts";
import { selectedOrganizationId } from "./dialog-state.ts";
import { refreshFoldersForSelectedProject } from "./folder-tree.ts";
import { renderCloudUploadDefaults, syncSubmissionNameAutoManagedFlag } from "./submission-fields.ts";
import {
  closeRecordAfterSignOut,
  handleCreateCapillaroscopyRequest,
  handleLoadCapillaroscopyRequest,
  openCaptureTab,
  showRequestFailure,
} from "./web-app-requests.ts";
import { loadCloudBootstrap } from "./workspace.ts";

function registerFieldEvents() {
  dom.orgSelect.addEventListener("change", () => {
    void loadCloudBootstrap(selectedOrganizationId(), { persistOrganization: true });
  });
  dom.projectSelect.addEventListener("change", () => {
    void refreshFoldersForSelectedProject({ persistProject: true });
  });
  dom.patientSelect.addEventListener("change", () => {
    renderCloudUploadDefaults({ forcePatientName: true });
    refreshUploadAvailability();
  });
  dom.submissionNameInput.addEventListener("input", () => {
    syncSubmissionNameAutoManagedFlag();
    refreshUploadAvailability();
  });
  dom.submissionDescriptionInput.addEventListener("input", () => {
    state.submissionDescriptionAutoManaged = false;
  });
}

function registerButtonEvents() {
  dom.modeCaptureTab.addEventListener("click", () => void openCaptureTab());
  dom.loginButton.addEventListener("click", () => void doLogin());
  dom.logoutButton.addEventListener("click", () => void doLogout());
  dom.openUploadDialogButton.addEventListener("click", () => void openUploadDialog());
  dom.cloudRefreshButton.addEventListener("click", () => {
    void openUploadDialog({ mode: state.uploadDialogMode, organizationId: selectedOrganizationId() });
  });
  dom.createPatientButton.addEventListener("click", () => void createPatientFlow());
  dom.createProjectButton.addEventListener("click", () => void createProjectFlow());
  dom.createFolderButton.addEventListener("click", () => void createFolderFlow());
  dom.uploadButton.addEventListener("click", () => void doUpload());
  dom.uploadRetryButton.addEventListener("click", () => void retryFailedUploads());
  dom.uploadCancelButton.addEventListener("click", closeUploadDialog);
}

function registerMainProcessEvents() {
  OrbelleDesktopAPI.onAuthSessionChanged(({ session, source }) => {
    handleAuthSessionChanged(session);
    void closeRecordAfterSignOut(source);
  });
  OrbelleDesktopAPI.onOpenUploadDialogRequest(() => {
    void setUiMode("capture");
    void openUploadDialog();
  });
  OrbelleDesktopAPI.onCreateCapillaroscopyWithCameraRequest((request) => {
    handleCreateCapillaroscopyRequest(request).catch(showRequestFailure);
  });
  OrbelleDesktopAPI.onLoadCapillaroscopyWithCameraRequest((request) => {
    handleLoadCapillaroscopyRequest(request).catch(showRequestFailure);
  });
}

export function registerUploadEvents() {
  registerFieldEvents();
  registerButtonEvents();
  registerUploadCancelGuard();
  registerMainProcessEvents();
  onPageEvent("authChanged", renderAuthSection);
  onPageEvent("sessionChanged", resetStartCaptureFields);
  onPageEvent("capturesChanged", refreshUploadAvailability);
}
