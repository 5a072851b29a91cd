import { rm, rmdir } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type {
  CaptureRecord,
  OpenSessionFolderResult,
  RemoveCaptureRequest,
  RemoveCaptureResult,
  SessionInfo,
  SessionLoadProgress,
  UploadDestination,
} from "../../../shared/contract/index.ts";
import { createLogger, describeError, keepOutOfLog } from "../../foundation/app-logger.ts";
import { createSessionFolder } from "../../foundation/capture-paths.ts";
import { mainText, resolveLanguage } from "../../foundation/texts/index.ts";
import { safeString } from "../../foundation/utils.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import { CaptureSession } from "./capture-session.ts";
import { loadSessionFolder } from "./session-loader.ts";

const log = createLogger("camera-service");

type SessionCamera = Pick<CaptureCamera, "app" | "mainWindow" | "settingsStore" | "send">;

interface SessionRecording {
  isRecordingInto(path: string): boolean;
  /** Ends and publishes a running recording. Never throws. */
  end(): void;
}

/** Holds the current session, and starts, opens and changes sessions. */
export class CaptureSessions {
  current = new CaptureSession();
  #lastChange: Promise<unknown> = Promise.resolve();
  readonly #camera: SessionCamera;
  readonly #recording: SessionRecording;

  constructor(camera: SessionCamera, recording: SessionRecording) {
    this.#camera = camera;
    this.#recording = recording;
  }

  sessionInfo(): SessionInfo {
    const { path, captures } = this.current;
    return { sessionPath: path, capturesCount: captures.length, captures: [...captures] };
  }

  /**
   * Adds a capture to the list if its session is still current, or its folder has been reopened. Otherwise the
   * file just stays in its own session's folder.
   */
  add(session: CaptureSession, capture: CaptureRecord): void {
    const isOpen = session === this.current || (session.path !== "" && session.path === this.current.path);
    if (isOpen) this.current.add(capture);
  }

  /**
   * Finds the session's first record with this id or this path and works on its file. Changes run one after
   * another: a photo that is removed must not come back with the measurements that were still being written.
   */
  change<T>(
    request: { id?: string; path?: string },
    work: (capture: CaptureRecord | undefined, session: CaptureSession) => Promise<T>,
  ): Promise<T> {
    const session = this.current;
    const id = safeString(request.id);
    const path = safeString(request.path);
    const isMeant = (capture: CaptureRecord) => (id && capture.id === id) || (path && capture.path === path);
    const change = this.#lastChange.then(() => work(session.captures.find(isMeant), session));
    this.#lastChange = change.catch(() => {});
    return change;
  }

  /** Resolves when all queued changes have finished. */
  async changesMade(): Promise<void> {
    await this.#lastChange;
  }

  /** `openSubmission` receives the session's photos. Its videos stay in the session folder. */
  startNewSession(openSubmission?: UploadDestination): SessionInfo {
    this.#leaveSession(openSubmission);
    log.info("Started new capture session");
    return this.sessionInfo();
  }

  /** A recording that continued would put the next patient into the previous patient's folder. */
  #leaveSession(openSubmission?: UploadDestination): void {
    this.#recording.end();
    this.current = new CaptureSession(openSubmission);
  }

  /**
   * Returns the session's folder, and creates the folder for the first capture. A folder that disappears later, such as
   * one on an unmounted drive, must fail the capture.
   */
  ensureFolder(session: CaptureSession, madeMessage: string): string {
    if (!session.path) {
      const root = this.#camera.settingsStore?.get().defaultSessionFolder ?? undefined;
      session.path = createSessionFolder(this.#camera.app, root, session.name);
      keepOutOfLog(session.path);
      log.info(madeMessage, { sessionPath: session.path });
    }
    this.#rememberSessionFolder(session.path);
    return session.path;
  }

  #rememberSessionFolder(sessionPath: string): void {
    const { settingsStore } = this.#camera;
    const lastSessionFolderPath = sessionPath.trim();
    // Called for every photo, so avoid a needless synchronous write of the settings.
    if (lastSessionFolderPath && settingsStore?.get().lastSessionFolderPath !== lastSessionFolderPath)
      settingsStore?.update({ lastSessionFolderPath });
  }

  async openSessionFolder(): Promise<OpenSessionFolderResult> {
    const sessionPath = this.current.path;
    if (!sessionPath) {
      log.warn("Open session folder failed: no session folder yet");
      return { ok: false, message: "No capture session folder yet. Take the first photo to create it." };
    }
    try {
      await this.#camera.app.openPath(sessionPath);
    } catch (error) {
      const { message } = describeError(error);
      log.warn("Open session folder failed", { sessionPath, message });
      return { ok: false, message };
    }
    log.info("Session folder opened", { sessionPath });
    return { ok: true, message: "" };
  }

  async openExistingSessionFolder(): Promise<SessionInfo> {
    const { app, mainWindow, settingsStore } = this.#camera;
    const settings = settingsStore?.get();
    const startPath = this.current.path || settings?.lastSessionFolderPath;
    const picked = await app.dialogs.openFolder({
      ...(mainWindow && !mainWindow.closed ? { parent: mainWindow } : {}),
      title: mainText(resolveLanguage(app.locale, settings?.language), "openExistingSessionFolderTitle"),
      ...(startPath ? { startPath } : {}),
    });
    return picked ? this.#load(resolve(picked)) : { ...this.sessionInfo(), cancelled: true };
  }

  async #load(sessionPath: string): Promise<SessionInfo> {
    keepOutOfLog(sessionPath);
    const report = (progress: SessionLoadProgress) => this.#camera.send("session:load-progress", progress);
    const close = (stage: "completed" | "error", total: number, loaded: number) =>
      report({ stage, sessionPath, processed: total, total, loaded, fileName: null });
    const before = new Set(this.current.captures);
    const loading = loadSessionFolder(sessionPath, (path) => this.#recording.isRecordingInto(path), report);
    const { captures, candidateMediaCount } = await loading.catch((error) => {
      close("error", 0, 0);
      throw error;
    });
    if (captures.length === 0) {
      log.warn("Selected capture session folder contained no recognized pictures", {
        sessionPath,
        candidateMediaCount,
      });
      close("error", candidateMediaCount, 0);
      return { ...this.sessionInfo(), invalidReason: "no-capture-images" };
    }
    this.#adopt(sessionPath, captures, before);
    this.#rememberSessionFolder(sessionPath);
    log.info("Existing capture session folder loaded", { sessionPath, capturesCount: captures.length });
    close("completed", candidateMediaCount, captures.length);
    return this.sessionInfo();
  }

  #adopt(sessionPath: string, read: CaptureRecord[], before: Set<CaptureRecord>): void {
    if (this.current.path !== sessionPath) {
      this.#leaveSession();
      this.current.path = sessionPath;
      this.current.captures = read;
      return;
    }
    // What was taken, measured or removed while the folder was being read is newer than what was read.
    const now = new Set(this.current.captures);
    const changed = [...now].filter((capture) => !before.has(capture));
    const removed = [...before].filter((capture) => !now.has(capture));
    const outdated = new Set([...changed, ...removed].map(({ path }) => path));
    this.current.captures = [...read.filter(({ path }) => !outdated.has(path)), ...changed];
  }

  async removeCapture(request: RemoveCaptureRequest = {}): Promise<RemoveCaptureResult> {
    const id = safeString(request.id);
    if (!id && !safeString(request.path)) throw new Error("Capture id or path is required");
    return this.change(request, async (capture, session) => {
      if (!capture) {
        log.warn("Remove capture skipped: capture not found", { targetId: id, targetPath: request.path });
        return this.#removal(false, id || null);
      }
      if (this.#recording.isRecordingInto(capture.path))
        throw new Error("This video is still being recorded. Stop the recording before removing it.");
      await deleteFile(capture);
      session.replace(capture);
      log.info("Capture removed", {
        captureId: capture.id,
        filePath: capture.path,
        capturesCount: session.captures.length,
      });
      return this.#removal(true, capture.id);
    });
  }

  #removal(removed: boolean, captureId: string | null): RemoveCaptureResult {
    const { path, captures } = this.current;
    return { removed, captureId, capturesCount: captures.length, sessionPath: path };
  }
}

async function deleteFile({ path, storageMode }: CaptureRecord): Promise<void> {
  try {
    await rm(path, { force: true });
  } catch (error) {
    log.error("Remove capture failed while deleting file", { filePath: path, error: describeError(error) });
    throw error;
  }
  // A temporary capture has its own folder; rmdir fails if anything else is in there.
  if (storageMode === "temporary") await rmdir(dirname(path)).catch(() => {});
}
