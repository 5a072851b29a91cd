// The API's response bodies. The web application imports these types.

export interface User {
  id: string;
  email: string;
  name: string;
}

export interface Organization {
  id: string;
  type: "ORGANIZATION";
  name: string;
  description: string;
  config: Record<string, unknown>;
  inputsValidationConfig: Record<string, unknown> | null;
}

export interface Patient {
  id: string;
  number: number;
}

export interface Project {
  id: string;
  name: string;
  description: string;
  type: string;
  permissions: { createSubmissions: boolean; createFolders: boolean };
}

export interface Folder {
  id: string;
  projectId: string;
  parentFolderId: string | null;
  name: string;
  description: string;
}

export interface FolderNode {
  folder: Folder;
  children: FolderNode[];
}

export interface SubmissionSummary {
  id: string;
  name: string;
  description: string;
  type: string;
  patientId: string | null;
  projectId: string | null;
  projectName: string | null;
  folderId: string | null;
  folderName: string | null;
  /** The name of the user who created the submission. */
  author: string;
  /** ISO 8601. */
  createdAt: string;
  imageCount: number;
  /** Whether the requesting user may add and delete images. */
  editable: boolean;
}

export interface SubmissionPage {
  /** The number of matches on all pages. */
  total: number;
  submissions: SubmissionSummary[];
}

export interface SubmissionImage {
  imageId: string;
  /** The finger, such as "L2". */
  imageType: string;
  /** The nail sector, or "NONE". */
  quadrant: string;
  imageFileName: string;
  imageMimeType: "image/jpeg";
  imageWidth: number;
  imageHeight: number;
  /** The magnification. Absent rather than null when unknown: clients read null as 0. */
  augments?: number;
  measurementReference: { sourceName?: string; widthMillimeters?: number };
}

export interface Submission extends SubmissionSummary {
  images: SubmissionImage[];
}

/** Signed download links by image id. */
export type ImageLinks = Record<string, { url: string }>;
