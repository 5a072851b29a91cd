// State that the upload dialog's modules share, and the conditions derived from that state.
import { dom } from "../core/dom.ts";
import { state } from "../core/state.ts";
import { hasSessionStoredCaptures, isDirectUploadWorkflow } from "../core/utilities.ts";

export const dialogState = {
  /** An action of the primary button is running. */
  uploadDialogBusy: false,
  /** URL of the submission that received the photos; set from the end of an upload until the dialog closes. */
  completedUploadUrl: null as string | null,
  /**
   * The ID of a new patient who has not been created yet, offered again until the dialog closes. Empty if the chosen
   * patient is no longer listed. Null if there is none.
   */
  requestedPatientId: null as string | null,
  /** Stays set when an interrupted upload could not be shown, until Refresh succeeds or the dialog closes. */
  uploadDialogOpening: false,
  /** A new patient, project or folder is being created. */
  recordCreating: false,
  cloudBootstrapLoading: false,
  cloudFoldersLoading: false,
  /** The patients, projects and permissions of the selected organization are loaded. */
  cloudMetadataReady: false,
  /** The folder tree of the selected project is shown, or no project is selected. */
  cloudFoldersReady: false,
};

/** Orders asynchronous work of one kind, so that a late response can be dropped. */
class Generation {
  #number = 0;

  /** Makes all work that is still waiting stale. */
  advance() {
    this.#number += 1;
  }

  /** Returns a function that tells whether newer work has begun, or the dialog has closed, since this call. */
  watch(): () => boolean {
    const number = this.#number;
    const wasOpen = dom.uploadDialog.open;
    return () => this.#number !== number || (wasOpen && !dom.uploadDialog.open);
  }

  /** Begins new work; the result is that of `watch`. */
  begin(): () => boolean {
    this.advance();
    return this.watch();
  }
}

export const uploadDialogGeneration = new Generation();
export const cloudBootstrapGeneration = new Generation();
export const cloudFolderGeneration = new Generation();

/** Drops the responses to every opening and load that is still waiting. */
export function abandonLoads() {
  uploadDialogGeneration.advance();
  cloudBootstrapGeneration.advance();
  cloudFolderGeneration.advance();
  dialogState.uploadDialogOpening = false;
  dialogState.recordCreating = false;
  dialogState.cloudBootstrapLoading = false;
  dialogState.cloudFoldersLoading = false;
  dialogState.cloudMetadataReady = false;
  dialogState.cloudFoldersReady = false;
}

export const canUpload = () => hasSessionStoredCaptures() && !isDirectUploadWorkflow();

export const isStartCaptureDialogMode = () => state.uploadDialogMode === "startCapture";

/** The destination cannot change during or after an upload. */
export const isDestinationLocked = () =>
  dialogState.uploadDialogBusy || dialogState.completedUploadUrl !== null;

export const areListsReady = () =>
  dialogState.cloudMetadataReady &&
  !dialogState.uploadDialogOpening &&
  !dialogState.recordCreating &&
  !dialogState.cloudBootstrapLoading;

export const hasReadyUploadMetadata = () =>
  areListsReady() && dialogState.cloudFoldersReady && !dialogState.cloudFoldersLoading;

function selectedIn<Item extends { id: string }>(items: readonly Item[], { value }: HTMLSelectElement) {
  return items.find(({ id }) => id === value) ?? null;
}

export const selectedOrganizationId = () => dom.orgSelect.value || null;
export const currentOrganization = () => selectedIn(state.cloud.organizations, dom.orgSelect);
export const selectedPatient = () => selectedIn(state.cloud.patients, dom.patientSelect);
const selectedProject = () => selectedIn(state.cloud.projects, dom.projectSelect);

export const mayCreatePatients = () => state.cloud.userPermissions?.createPatients === true;
export const mayCreateProjects = () => state.cloud.userPermissions?.createProjects === true;
export const mayCreateFolders = () => selectedProject()?.permissions?.createFolders === true;

/** A submission outside any project needs no permission. */
export function mayCreateSubmissions(): boolean {
  const project = selectedProject();
  return !project || project.permissions?.createSubmissions === true;
}
