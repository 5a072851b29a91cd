// The page with a signed-in user and a scripted cloud that has two organizations.
import type {
  AppSettings,
  AuthSession,
  CaptureRecord,
  CloudFolderNode,
  CloudOrganization,
  CloudPatient,
} from "../../src/shared/contract/index.ts";
import { capture, openMicroscopePage } from "./microscope-page.ts";
import { type Answers, bootstrap, camera, type Scripted, settings } from "./open-page.ts";

export const signedIn: AuthSession = {
  ...bootstrap.auth,
  authenticated: true,
  user: { name: "Dr. Elena Novák", email: "e.novak@klinik.example", avatarURL: "" },
  apiBaseUrl: "https://api.page.test/api",
};

const permissions = { createSubmissions: true, createFolders: true };

export const folder = (id: string, ...children: Scripted<CloudFolderNode>[]): Scripted<CloudFolderNode> => ({
  folder: { id, name: id },
  children,
});

function newCloud() {
  return {
    organizations: [
      { id: "clinic", name: "Klinik am Park" },
      {
        id: "study",
        name: "Study",
        config: { PATIENT_ID_MODE: "only_with_id" },
        inputsValidationConfig: {
          submissionNameValidationJSRegex: "[0-9]{1,4}",
          submissionNameValidationMessageKey: "identifier_must_be_one_to_four_numbers",
          submissionDescriptionAllowed: false,
        },
      },
    ] as Scripted<CloudOrganization>[],
    patients: [
      { id: "!12", number: 12 },
      { id: "P-0417", number: 212 },
    ] as CloudPatient[],
    projects: [
      { id: "archive", name: "Archive", permissions: { createSubmissions: false, createFolders: false } },
      { id: "raynaud", name: "Raynaud follow-up", permissions },
    ],
    userPermissions: { createPatients: true, createProjects: true },
  };
}

/** A response that the test releases. */
export function held<T = void>() {
  let release!: (value: T) => void;
  let fail!: (error: Error) => void;
  const response = new Promise<T>((resolve, reject) => {
    release = resolve;
    fail = reject;
  });
  return { response, release, fail };
}

export async function openCloudPage(
  options: {
    settings?: Partial<AppSettings>;
    captures?: CaptureRecord[];
    answers?: Answers;
    local?: boolean;
  } = {},
) {
  const cloud = newCloud();
  const captures = options.captures ?? [];
  let stored: AppSettings = {
    ...settings,
    captureReviewSeconds: 0,
    autoAdvancePhotos: false,
    uploadPreferredProjectByOrganization: { clinic: "raynaud" },
    ...options.settings,
  };
  let photos = 0;
  const opened = await openMicroscopePage({
    captures,
    answers: {
      bootstrap: {
        ...bootstrap,
        cameras: [camera],
        settings: stored,
        auth: signedIn,
        config: { ...bootstrap.config, webApplicationURL: "https://page.test/web/" },
        localRuntime: options.local ? { enabled: true } : null,
        session: { sessionPath: captures.length ? "/session" : "", captures },
      },
      updateSettings: (patch) => {
        stored = { ...stored, ...patch };
        return stored;
      },
      getAuthSession: signedIn,
      cloudBootstrap: ({ organizationId }) => ({
        ...cloud,
        selectedOrganizationId: organizationId ?? "clinic",
      }),
      cloudFolders: {
        tree: [
          {
            children: [folder("2025", folder("Old")), folder("2026", folder("Baseline"), folder("Month 6"))],
          },
        ],
      },
      createSubmission: { submissionId: "new-submission" },
      getSubmission: ({ submissionId }) => ({
        id: submissionId,
        patientId: `of-${submissionId}`,
        images: [],
      }),
      uploadSubmissionImage: ({ captureId }) => ({ imageId: `image-of-${captureId}` }),
      capturePhoto: ({ finger, fingerSector, storageMode, destination }) =>
        capture(`new-${++photos}`, `${finger}/${fingerSector}`, {
          storageMode,
          sessionPath: "",
          ...destination,
        }),
      removeCapture: { removed: true },
      startNewSession: { sessionPath: "", captures: [] },
      navigateCloudWebview: { ok: true },
      ...options.answers,
    },
  });
  await opened.page.clock.resume();
  await opened.settled();
  return { ...opened, cloud, stored: () => stored };
}
