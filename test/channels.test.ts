import { expect, onTestFinished, test } from "vitest";
import {
  type OrbelleDesktopAPI as Api,
  BRIDGE_MEMBERS,
  type CameraScope,
  type CaptureRecord,
  type IpcResult,
} from "../src/shared/contract/index.ts";
import { startProgram } from "./program.ts";
import { SMALL_MICROSCOPE, takePhoto, unwrap, waitForLivePicture } from "./steps.ts";

/** These end the program; `program.test.ts` covers quitting and restarting. */
const ENDING = ["quitApp", "restartApp", "saveLocalConfig"] as const;
/** Only a bug throws these, unlike a refusal such as "not signed in". */
const BUGS = ["TypeError", "ReferenceError", "RangeError"];
/** Nothing listens on the discard port. */
const UNREACHABLE = "http://127.0.0.1:9";

type Request = Exclude<
  { [M in keyof Api]: (typeof BRIDGE_MEMBERS)[M]["kind"] extends "request" ? M : never }[keyof Api],
  (typeof ENDING)[number]
>;
/** A request that takes a payload and is missing here is a compile error. */
type Payloads = { [M in Request as Parameters<Api[M]> extends [] ? never : M]: Parameters<Api[M]>[0] };

/** In the order of sending: the requests that replace the camera or remove the photo come last. */
function validPayloads(camera: CameraScope, photo: CaptureRecord): Payloads {
  const account = { email: "eva@example.com", password: "correct horse" };
  const submission = { organizationId: "o1", submissionId: "s1" };
  const position = { finger: "R3", fingerSector: "B" } as const;
  return {
    updateSettings: { captureReviewSeconds: 5 },
    saveProxySettings: { mode: "system" },
    getProxyDiagnostics: { url: UNREACHABLE },
    readLicense: { path: "licenses/missing.txt" },
    openExternalUrl: { url: "file:///refused" },
    showConfirmDialog: { message: "Continue?" },
    showWarningDialog: { message: "Careful" },
    captureClientError: { message: "Page error" },
    updateAction: { action: "skip", version: "9.1.0" },

    login: account,
    createFirstLocalUser: { name: "Eva", ...account },
    cloudBootstrap: { organizationId: "o1" },
    cloudFolders: { projectId: "p1" },
    createPatient: { patientId: "17" },
    createProject: { name: "Study" },
    createFolder: { projectId: "p1", name: "Controls" },
    createSubmission: { name: "First visit" },
    getSubmission: submission,
    uploadSubmissionImage: { ...submission, captureId: photo.id },
    deleteSubmissionImage: { ...submission, imageId: "i1" },
    getSubmissionImagesPresignedUrls: submission,
    openCloudView: { url: UNREACHABLE },
    openCloudSubmission: { submissionId: "s1" },
    registerCloudWebview: { webContentsId: 99 },
    openCloudWebviewDevTools: { webContentsId: 99 },
    loadCloudWebviewUrl: { webContentsId: 99, url: UNREACHABLE },
    stepCloudWebviewHistory: { webContentsId: 99, direction: "back" },
    navigateCloudWebview: { webContentsId: 99, path: "/" },
    createCapillaroscopyWithCamera: { organizationId: "o1", projectId: "p1" },
    loadCapillaroscopyWithCamera: submission,

    saveCalibration: {
      ...{ imagePath: photo.path, sourceName: "Microscope", width: 640, height: 480 },
      ...{ magnification: 200, focusPosition: null },
      ...{ distanceMillimeters: 1, x1: 0.2, y1: 0.5, x2: 0.8, y2: 0.5 },
    },
    setManualCalibration: { referenceId: null },
    removeCalibration: { id: "c1" },

    setDinoMicrotouch: { enabled: true },
    setGScopeFocusPosition: { position: 40 },
    stepGScopeFocus: { direction: "near" },
    setGScopeLedState: { enabled: true },
    listVideoProcAmp: camera,
    getVideoProcAmp: { ...camera, property: 0 },
    setVideoProcAmp: { ...camera, property: 0, value: 10 },
    setQualityContext: { fingerSector: "B", showingCapturedImage: false },
    reportCameraRendererDiagnostic: { ...camera, code: "test", message: "Test", severity: "info" },

    setCapturePosition: position,
    setTemporaryCaptureCloseState: { unsavedCount: 0, operationInFlight: false },
    capturePhoto: position,
    startVideoRecording: position,
    saveCaptureMeasurements: { id: photo.id, measurements: [] },
    removeCapture: { id: photo.id },
    selectCamera: { key: camera.cameraKey },
    startNewSession: { remoteSubmissionId: "1", remoteOrganizationId: null },
  };
}

test("no request with a valid or null payload fails with a programming error", async () => {
  const { page, stop } = await startProgram({
    env: SMALL_MICROSCOPE,
    config: { apiURL: UNREACHABLE, webApplicationURL: UNREACHABLE },
    settings: { captureReviewSeconds: 0 },
  });
  onTestFinished(stop);
  await waitForLivePicture(page);
  const photo = await takePhoto(page);
  const { camera, sessionId } = unwrap(await page.evaluate(() => OrbelleDesktopAPI.selectCamera({})));
  const payloads = validPayloads({ cameraKey: camera.key, sessionId }, photo);
  const withoutPayload = Object.entries(BRIDGE_MEMBERS)
    .filter(
      ([name, { kind }]) => kind === "request" && !(name in payloads) && !ENDING.some((end) => end === name),
    )
    .map(([name]) => [name, undefined] as const);
  const nullPayloads = Object.keys(payloads).map((name) => [name, null] as const);

  const bugs: Record<string, string> = {};
  for (const [name, payload] of [...Object.entries(payloads), ...withoutPayload, ...nullPayloads]) {
    const response = await page.evaluate<IpcResult<unknown>>(
      `OrbelleDesktopAPI.${name}(${JSON.stringify(payload)})`,
    );
    if (!response.ok && BUGS.includes(response.details?.name ?? "")) bugs[name] = response.error;
  }
  expect(bugs).toEqual({});
});
