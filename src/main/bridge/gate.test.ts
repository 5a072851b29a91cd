/*
 * Registers the real handlers on a fake shell that keeps them by channel, then calls them in the
 * name of the page, a guest in the web view or a foreign sender. The tests follow a request from
 * the check of its sender to its answer, where a failure is data with ok false and not a rejected
 * promise. What a handler changes is read from the settings variable, the shared state and the
 * mocks. The shared state is filled before each test and put back afterwards.
 */
import type { PageContents, RequestHandler, Sender, Shell, ShellWindow } from "@vistrel/shell";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BRIDGE_MEMBERS } from "../../shared/contract/bridge.ts";
import type { AppConfig, AppSettings, RequestChannel } from "../../shared/contract/index.ts";
import { PREVIEW_PORT_REQUEST_CHANNEL } from "../../shared/contract/index.ts";
import { CameraOperationSupersededError } from "../camera/camera-operation-error.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";
import { mainText } from "../foundation/texts/index.ts";
import { sharedState } from "../runtime/state.ts";
import { type CloudGuest, cloudGuests } from "../web-view/guests.ts";
import { registerIpcHandlers } from "./register.ts";

/**
 * Vitest moves vi.mock above the imports, so the function used in its factory has to be created by
 * vi.hoisted to exist by then.
 */
const captureSentryException = vi.hoisted(() => vi.fn());
vi.mock("../foundation/sentry-service.ts", () => ({ captureSentryException }));
/**
 * A shallow copy is enough, because the setup replaces whole fields with new objects and leaves
 * the original ones untouched.
 */
const initialState = { ...sharedState };
const handlers = new Map<string, RequestHandler>();
const listeners = new Map<string, (sender: Sender) => void>();
const send = vi.fn();
const stopCamera = vi.fn();
const attachIpcPreviewPort = vi.fn();
const openPort = vi.fn();
/**
 * Resolves to null, which the handlers take for a dialog closed without a choice.
 */
const showPicker = vi.fn(async (_options: { title: string }) => null);
const page = {
  id: 1,
  host: null,
  address: "orbelle://app/index.html",
  send,
  openPort,
} as unknown as PageContents;
/**
 * Three things make this a known guest: its id is entered in cloudGuests, its host is the contents
 * of the main window, and its address belongs to the web application. The rows for refused guests
 * below each change one of these.
 */
const guest = {
  id: 2,
  host: page,
  address: "https://app.orbelle.example/list",
  openPort,
} as unknown as PageContents;
/**
 * The frame's address is given apart from the contents, so a row can place a foreign address in
 * the main window or in the guest.
 */
const top = (address: string, contents = page): Sender => ({ contents, frame: { address, top: true } });
/**
 * Carries a fragment that page.address lacks, so the requests sent with it also show that the
 * place within the page does not matter.
 */
const fromPage = top("orbelle://app/index.html#/settings");

let settings: Partial<AppSettings>;
beforeEach(() => {
  settings = { language: "en", handsFreeShortcuts: {}, uploadPreferredProjectByOrganization: { o1: "p1" } };
  handlers.clear();
  const shell = {
    locale: "en",
    folders: { application: "/app", resources: "/app/resources" },
    dialogs: { openFile: showPicker, openFolder: showPicker },
    handle: (channel: string, handler: RequestHandler) => handlers.set(channel, handler),
    listen: (channel: string, listener: (sender: Sender) => void) => listeners.set(channel, listener),
  };
  Object.assign(sharedState, {
    mainWindow: { contents: page, closed: false } as unknown as ShellWindow,
    settingsStore: {
      // Reads the variable on each call, since update assigns a new object and a captured one
      // would go stale.
      get: () => settings,
      update: (changes: Partial<AppSettings>) => {
        settings = { ...settings, ...changes };
        return settings;
      },
    },
    cameraService: { stopCamera, attachIpcPreviewPort, quality: { setQualityAssessmentEnabled() {} } },
    cloudService: {},
    proxyService: {},
    appConfig: { webApplicationURL: "https://app.orbelle.example/base?x=1" } as AppConfig,
  });
  cloudGuests.set(2, { send: () => {} } as unknown as CloudGuest);
  registerIpcHandlers(shell as unknown as Shell);
});
afterEach(() => {
  // Writes the fields back into the same object, because the modules under test hold a reference
  // to it.
  Object.assign(sharedState, initialState);
  vi.clearAllMocks();
});

/**
 * Calls a handler as the shell would, in the name of the page unless another sender is given. A
 * channel without a handler makes the call itself fail.
 */
const ask = (channel: RequestChannel, payload?: unknown, sender = fromPage) =>
  handlers.get(channel)!(sender, payload) as Promise<Record<string, unknown>>;

test("every channel of the contract has one handler", () => {
  const requests = Object.values(BRIDGE_MEMBERS).filter(({ kind }) => kind === "request");
  // arrayContaining ignores the order and allows further handlers; a channel of the contract
  // without one fails the test.
  expect([...handlers.keys()]).toEqual(expect.arrayContaining(requests.map(({ channel }) => channel)));
});

// Each row names a sender, a channel and whether the request is served. Many refused senders lie
// close to a permitted one: the same scheme with another host, the same host on port 444, or the
// right address in a frame that is not the top one. The web application is served on settings:get
// but refused on camera:stop, so sender and channel count together.
test.each<[string, Sender, RequestChannel, boolean]>([
  ["the page", fromPage, "camera:stop", true],
  ["a built-in error page", top("data:text/html;charset=utf-8,%3Cp%3E"), "local:show-config", true],
  ["a page that took the program's place", top("https://example.com/"), "settings:get", false],
  ["an address that only begins alike", top("orbelle://app.example.com/"), "settings:get", false],
  [
    "a frame inside the page",
    { contents: page, frame: { address: page.address, top: false } },
    "settings:get",
    false,
  ],
  ["a frame that has gone", { contents: page, frame: null }, "settings:get", false],
  ["the web application", top("https://app.orbelle.example/x", guest), "settings:get", true],
  ["its sign-in page", top("https://login.orbelle.example/", guest), "settings:get", true],
  [
    "its sign-in page on another port",
    top("https://login.orbelle.example:444/", guest),
    "settings:get",
    false,
  ],
  [
    "the web application on another channel",
    top("https://app.orbelle.example/", guest),
    "camera:stop",
    false,
  ],
  ["a foreign page in the web view", top("https://example.com/", guest), "settings:get", false],
  [
    "an unregistered guest",
    top("https://app.orbelle.example/", { ...guest, id: 3 } as PageContents),
    "settings:get",
    false,
  ],
  [
    "a guest of another page",
    top("https://app.orbelle.example/", { ...guest, host: guest } as PageContents),
    "settings:get",
    false,
  ],
])("%s", async (_, sender, channel, served) => {
  const error = `Blocked untrusted IPC sender for ${channel}`;
  // A refusal names the channel in its message. For served requests only ok is compared, as their
  // data is not the subject here.
  expect(await ask(channel, undefined, sender)).toMatchObject(
    served ? { ok: true } : { ok: false, error, details: { name: "Error" } },
  );
});

test.each<[string, Sender, number]>([
  ["the page", fromPage, 1],
  ["a foreign page in the main window", top("https://example.com/"), 0],
  ["the web application", top("https://app.orbelle.example/", guest), 0],
])("preview ports opened for %s", (_, sender, ports) => {
  // A listener returns no answer, so the mocks tell the outcome: a port was both opened and handed
  // on, or neither.
  listeners.get(PREVIEW_PORT_REQUEST_CHANNEL)!(sender);
  expect(openPort).toHaveBeenCalledTimes(ports);
  expect(attachIpcPreviewPort).toHaveBeenCalledTimes(ports);
});

// All three errors reach the page as a failure with their name, but only the unexpected one is to
// be sent as a crash report.
test.each([
  ["a bug", new TypeError("camera is undefined"), 1],
  ["an expected error", new ExpectedUserError("No camera", "APP_ERROR_NO_CAMERA"), 0],
  ["a superseded camera operation", new CameraOperationSupersededError("Superseded"), 0],
])("crash reports sent for %s", async (_, error, reports) => {
  // Throws for a single call, so the failure does not leak into later tests.
  stopCamera.mockImplementationOnce(() => {
    throw error;
  });
  expect(await ask("camera:stop")).toMatchObject({ ok: false, details: { name: error.name } });
  expect(captureSentryException).toHaveBeenCalledTimes(reports);
});

test("a failure is reported without what the user typed", async () => {
  // Without a camera service requireServices throws. The request below must still complain about
  // the submission, which shows that the input is checked before the services are fetched.
  sharedState.cameraService = null;
  expect(await ask("ui:load-capillaroscopy-with-camera", { submissionId: " ", finger: "Eva" })).toEqual({
    ok: false,
    error: "submissionId is required",
    details: { name: "Error" },
  });
  // The report keeps the names of the payload's fields, which helps to find the fault, and
  // replaces the values.
  expect(captureSentryException).toHaveBeenCalledExactlyOnceWith(expect.any(Error), {
    scope: "ipc:ui:load-capillaroscopy-with-camera",
    extra: {
      channel: "ui:load-capillaroscopy-with-camera",
      payload: { submissionId: "<redacted>", finger: "<redacted>" },
    },
  });
  // Sent with the service still missing, this request has no input to complain about and so meets
  // the error of requireServices.
  expect(await ask("camera:stop")).toMatchObject({ error: "App services are not initialized" });
});

test("the page changes neither the proxy nor the benchmark's result with the settings", async () => {
  // The permitted language travels with two forbidden fields, to show that those are dropped one
  // by one and the request as a whole is not refused.
  await ask("settings:update", {
    proxyUrl: "http://x",
    qualityAssessmentBenchmarkVersion: 0,
    language: "de",
  });
  expect(settings).toMatchObject({ language: "de" });
  expect(settings).not.toHaveProperty("proxyUrl");
  expect(settings).not.toHaveProperty("qualityAssessmentBenchmarkVersion");
  expect(send).toHaveBeenCalledWith("settings:changed", { settings, source: "settings:update" });

  // The request names the switch alone; the version and the null come from the handler.
  await ask("settings:update", { qualityAssessmentEnabled: false });
  expect(settings).toMatchObject({
    qualityAssessmentBenchmarkVersion: 1,
    qualityAssessmentBenchmarkMaxMs: null,
  });
});

test("the response to a change tells that the settings file could not be written", async () => {
  Object.assign(sharedState.settingsStore!, { isUnsaved: true });
  expect(await ask("settings:update", { language: "de" })).toMatchObject({
    ok: true,
    data: { language: "de", unsaved: true },
  });
});

test.each(["ui:create-capillaroscopy-with-camera", "ui:load-capillaroscopy-with-camera"] as const)(
  "a guest may use %s only while the web view is visible",
  async (channel) => {
    // A function, because the same request is sent before and after the mode changes. Its one
    // payload serves both channels, though only the second needs the submission.
    const request = () => ask(channel, { submissionId: "s1" }, top(guest.address, guest));
    // Set directly on the object that the fake store returns, so no settings event is sent that
    // would disturb the check of send below.
    settings.lastUiMode = "capture";
    expect(await request()).toMatchObject({ ok: false, error: "The web view is not visible" });
    expect(send).not.toHaveBeenCalled();
    settings.lastUiMode = "cloud";
    expect(await request()).toMatchObject({ ok: true });
  },
);

test("requests of the web application are handed to the page, which stores the destination if it accepts", async () => {
  // The fields cover four kinds of input: text with blanks is trimmed, plain text is kept, and
  // both an empty text and a number become null, as the expected event below shows.
  const request = { organizationId: " o2 ", projectId: "p2", folderId: "", patientId: 7 };
  const before = structuredClone(settings);
  await ask("ui:create-capillaroscopy-with-camera", request);
  await ask("ui:load-capillaroscopy-with-camera", { ...request, submissionId: "s1" });
  expect(settings).toEqual(before);
  const opened = { organizationId: "o2", projectId: "p2", folderId: null, patientId: null };
  expect(send).toHaveBeenCalledWith("ui:create-capillaroscopy-with-camera", opened);
});

// The expected addresses keep the base path and the query and put the filled template between
// them. "$&" has a special meaning in the replacement text of String.replace, so the second row
// makes sure that it arrives as plain characters, encoded as %24%26. A blank submission leads to
// the web application's own address, whatever the template.
test.each([
  [
    "_/{workspaceId}/submissions/{id}",
    "a b",
    "https://app.orbelle.example/base/_/private/submissions/a%20b?x=1",
  ],
  ["/o/$organization_id/{submissionId}", "$&", "https://app.orbelle.example/base/o/private/%24%26?x=1"],
  ["x", " ", "https://app.orbelle.example/base?x=1"],
])("the template %s leads to submission %s", async (webSubmissionPathTemplate, submissionId, url) => {
  sharedState.appConfig = { ...sharedState.appConfig!, webSubmissionPathTemplate };
  expect(await ask("cloud:view:open-submission", { submissionId })).toEqual({
    ok: true,
    data: { opened: true, url },
  });
});

test.each([
  [
    { unsavedCount: "3.9", operationInFlight: "true" },
    { unsavedCount: 3, operationInFlight: false },
  ],
  [
    { unsavedCount: -2, operationInFlight: true },
    { unsavedCount: 0, operationInFlight: true },
  ],
  [undefined, { unsavedCount: 0, operationInFlight: false }],
])("the close state %o is kept as %o", async (payload, kept) => {
  // Read from the shared state, since the handler's answer only says that the state was applied.
  // The row with undefined shows that a request without a payload resets both fields.
  await ask("session:temporary-close-state", payload);
  expect(sharedState.temporaryCaptureCloseState).toEqual(kept);
});

test.each([
  ["calibration:pick-image", "calibrationPickImageTitle"],
  ["settings:choose-default-session-folder", "chooseDefaultSessionFolderTitle"],
  ["local:database-choose-data-dir", "localDatabaseChooseDataDirTitle"],
] as const)("the picker of %s follows a change of language", async (channel, title) => {
  sharedState.appConfig = { localStorageDataDir: "/data" } as AppConfig;
  // The stored folder gives the session picker its start path, so the handler does not have to
  // work out a default folder from the fake shell.
  await ask("settings:update", { language: "de", defaultSessionFolder: "/sessions" });
  await ask(channel);
  expect(showPicker).toHaveBeenCalledWith(expect.objectContaining({ title: mainText("de", title) }));
});
