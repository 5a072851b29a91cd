export interface AuthUser {
  email: string;
  name: string;
  sub: string;
  picture: string;
}

export interface AuthSession {
  authenticated: boolean;
  user?: AuthUser | null;
  apiBaseUrl: string;
  webBaseUrl: string;
  useLocalLogin: boolean;
}

export interface LoginResult extends AuthSession {
  tokenStored: boolean;
  cancelled: boolean;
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

export interface ImageUploadRequest {
  submissionId: string;
  organizationId?: string | null;
  captureId?: string;
  capturePath?: string;
}

export interface ImageUploadResult {
  submissionId: string;
  imageId: string;
  image: SubmissionImage | null;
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
