export interface AuthUser {
  email: string;
  name: string;
  /** Only after a cloud sign-in. */
  sub?: string;
  /** Empty when there is no picture. */
  avatarURL: string;
}

export interface AuthSession {
  authenticated: boolean;
  user: AuthUser | null;
  /** Identifies the user who is signed in or, after the end of the session, who was. Empty if unknown. */
  userId: string;
  apiBaseUrl: string;
  webBaseUrl: string;
  useLocalLogin: boolean;
}

export interface LoginResult extends AuthSession {
  tokenStored: boolean;
  /** A sign-in that fails is an error. */
  cancelled: false;
}

export interface AuthSessionChangedEvent {
  session: AuthSession;
  source: string;
}

export interface CloudOrganization {
  id: string;
  type: string;
  name: string;
  description: string;
  config: Record<string, unknown>;
  inputsValidationConfig: {
    submissionNameValidationJavaRegex?: string;
    submissionNameValidationJSRegex?: string;
    submissionNameValidationMessageKey?: string;
    submissionDescriptionAllowed: boolean;
  } | null;
}

export interface CloudPatient {
  id: string;
  number: number;
}

export interface CloudProject {
  id: string;
  name: string;
  description: string;
  type: string;
  permissions?: { createSubmissions: boolean; createFolders: boolean };
}

export interface CloudFolder {
  id: string;
  projectId: string;
  parentFolderId: string | null;
  name: string;
  description: string;
}

export interface CloudFolderNode {
  folder: CloudFolder | null;
  project: CloudProject | null;
  children: CloudFolderNode[];
}

export interface CloudBootstrapResult {
  organizations: CloudOrganization[];
  patients: CloudPatient[];
  projects: CloudProject[];
  userPermissions: Record<
    "owner" | "admin" | "createPatients" | "managePatients" | "createProjects" | "manageProjects",
    boolean
  >;
  selectedOrganizationId: string;
}

export interface SubmissionImage {
  imageId: string;
  imageType: string | null;
  quadrant: string | null;
  imageFileName: string | null;
  imageMimeType: string | null;
  url: string | null;
  imageWidth: number | null;
  imageHeight: number | null;
  augments: number | null;
  sourceName: string | null;
}

export interface SubmissionDetails {
  id: string;
  name: string | null;
  description: string | null;
  type: string | null;
  patientId: string | null;
  projectId: string | null;
  folderId: string | null;
  images: SubmissionImage[];
}

export interface PatientRequest {
  organizationId?: string | null;
  /** Without one, the patient gets the next number. */
  patientId?: string | null;
}

export interface ProjectRequest {
  organizationId?: string | null;
  name: string;
  description?: string;
  type?: string;
}

export interface FolderRequest {
  organizationId?: string | null;
  projectId: string;
  parentFolderId?: string | null;
  name: string;
  description?: string;
}

export interface SubmissionCreateRequest {
  organizationId?: string | null;
  patientId?: string | null;
  projectId?: string | null;
  folderId?: string | null;
  name: string;
  /** Only where the organisation allows one. */
  description?: string;
  type?: "DIAGNOSIS";
  /** Whether the current session's photos will be uploaded into the submission. */
  forSession?: boolean;
}

export interface ImageUploadRequest {
  organizationId?: string | null;
  submissionId: string;
  /** The capture is found by its id or by its path. */
  captureId?: string;
  capturePath?: string;
  /** The finger. */
  imageType?: string;
  /** The nail sector. */
  quadrant?: string;
  evaluate?: boolean;
}

export interface ImageUploadResult {
  submissionId: string;
  imageId: string;
  image: SubmissionImage | null;
}

export type HistoryDirection = "back" | "forward";

export interface CloudLoadFailure {
  /** Chromium's error number, or the exit code of the renderer process; 0 when unknown. */
  errorCode: number;
  errorDescription: string;
  url: string;
}

/** The page cannot observe its cross-origin iframe, so the main process reports what happens in the web view. */
export type CloudViewEvent =
  | { type: "attached"; webContentsId: number }
  | { type: "loading" }
  | { type: "navigated"; url: string }
  | { type: "failed"; failure: CloudLoadFailure };

/** The web application's report about the page that it shows. */
export interface CloudNavigationReport {
  path: string;
  /** Only an explicit false means that the web application cannot show the page. */
  ok?: boolean;
  error?: string;
}

export interface CreateCapillaroscopyWithCameraRequest {
  organizationId: string | null;
  projectId: string | null;
  folderId: string | null;
  patientId: string | null;
}

export interface LoadCapillaroscopyWithCameraRequest {
  organizationId: string | null;
  submissionId: string;
  finger: string | null;
  fingerSector: string | null;
}

export interface SubmissionCreateResult {
  submissionId: string;
}

export interface ImageDeleteResult {
  deleted: true;
  submissionId: string;
  imageId: string;
}

export type PresignedImageUrlMap = Record<string, string>;

export interface LocalSetupStatus {
  setupRequired: boolean;
  /** The storage folder with the user's records, if another one is in use now. Otherwise empty. */
  previousStorageDataDir: string;
}
