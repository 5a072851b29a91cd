import { existsSync, readdirSync, rmSync } from "node:fs";
import { link, readFile, rm, rmdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type {
  ImageUploadRequest,
  ImageUploadResult,
  Payload,
  UploadDestination,
} from "../../shared/contract/index.ts";
import {
  isFinalUploadRefusal,
  isQuotaRefusal,
  isTransientNetworkError,
  isTransientUploadHttpStatus,
} from "../../shared/upload-retry-policy.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { atomicWriteFile, makeFolderSync, removeFile } from "../foundation/atomic-file.ts";
import { temporaryCaptureRoot } from "../foundation/capture-paths.ts";
import { readJsonFile } from "../foundation/json-file.ts";
import { hasHttpStatus, unconfirmedResponse } from "./api/http.ts";
import type { Submissions, UploadedCapture } from "./records/submissions.ts";

const log = createLogger("pending-uploads");
/** The pause before the next pass doubles up to the maximum, unless the server asks for a longer one. */
const FIRST_PAUSE_MS = 60_000;
const MAX_PAUSE_MS = 15 * 60_000;
const MAX_RETRY_AFTER_MS = 24 * 60 * 60_000;
/** After this time without a response, the user learns that photos wait. The request itself may take minutes. */
const REPORT_AFTER_MS = 5000;
/** For so long, a server may still store a photo from an upload whose response was lost. */
const LATE_STORAGE_MS = 10 * 60_000;
/** Statuses that concern the server, and not one record. */
const OUTAGE_STATUSES = [429, 502, 503, 504];

export type PendingPhoto = UploadedCapture &
  Partial<UploadDestination> & {
    /** When the user deleted the photo. Its submission may have an image of it. */
    deletedAt?: number;
  };

/** Written to each entry: a photo goes only to the cloud that it was taken for. */
export interface Account {
  /** Undefined in local mode, whose URL changes with every start. */
  apiURL?: string;
  /** Undefined in local mode, which has one user. */
  userId?: string;
  /** Identifies the database of local mode. A restored backup has another one, with the same submissions. */
  databaseId?: string;
}

/** Why a photo is not stored yet. Each reason is the key of its text. */
export type WaitingReason =
  | "waitingForSignIn"
  | "waitingForServer"
  | "waitingForPermission"
  | "waitingForQuota"
  | "waitingForSpace"
  | "waitingForAcceptance"
  | "waitingElsewhere";

interface PendingUploadsOptions {
  /** The user-data folder. */
  storageDir: string;
  submissions: Pick<Submissions, "uploadSubmissionImage" | "deleteSubmissionImage" | "getSubmission">;
  /** The cloud in use, and the user who is signed in or was last. */
  account(): Account;
  /** Copies photos to where the user finds them, and tells the user. Resolves to the photos copied. */
  keepRefusedPhotos(photos: PendingPhoto[]): Promise<PendingPhoto[]>;
  /** Tells the user how many photos of earlier examinations wait for each reason. */
  reportWaitingPhotos(counts: ReadonlyMap<WaitingReason, number>): void;
}

/**
 * A journal of the photos that were taken for a submission and are not stored yet, one file for each photo. An entry
 * ends when the photo is stored, when the user deletes the photo, or when the photo is in a session folder that a message
 * has named. While an examination is open, the page uploads its photos; afterwards this class does. If the user deletes a
 * photo whose upload had no response, another entry lasts until the server has no image of the photo.
 */
export class PendingUploads {
  readonly #options: PendingUploadsOptions;
  readonly #journal: string;
  readonly #photos: string;
  /** The entries of earlier runs and of ended examinations. The others belong to the page's queue. */
  readonly #leftovers: Set<string>;
  readonly #reported = new Set<WaitingReason>();
  /** The uploads of this run that have not failed, by `uploadKey`. */
  readonly #uploads = new Map<string, Promise<ImageUploadResult>>();
  /** The photos of this run for which a request was sent, by path. */
  readonly #sent = new Map<string, PendingPhoto>();
  #lastPass: Promise<void> = Promise.resolve();
  #retry: NodeJS.Timeout | undefined;

  constructor(options: PendingUploadsOptions) {
    this.#options = options;
    this.#journal = join(options.storageDir, "pending-uploads");
    this.#photos = temporaryCaptureRoot(options.storageDir);
    this.#leftovers = new Set(filesIn(this.#journal, ".json"));
  }

  /** Resolves once the entry is on the disk. Ignores a photo that was taken for a session folder. */
  async add(photo: PendingPhoto): Promise<void> {
    if (!photo.remoteSubmissionId) return;
    makeFolderSync(this.#journal, 0o700);
    await atomicWriteFile(this.#entryOf(photo), JSON.stringify({ ...photo, ...this.#options.account() }));
  }

  /**
   * Runs the user's deletion of a photo whose image is not known. An upload that still runs, or whose response was lost,
   * may create one, so the journal keeps a copy of the photo until the server has no image of it.
   */
  async withdraw<T>({ path }: Pick<PendingPhoto, "path">, deletePhoto: () => Promise<T>): Promise<T> {
    const photo = this.#sent.get(path);
    if (!photo || !existsSync(path)) return deletePhoto();
    const folder = join(this.#photos, `deleted-${photo.metadata.captureUuid}`);
    const copy = { ...photo, path: join(folder, basename(path)), deletedAt: Date.now() };
    makeFolderSync(folder);
    // A link needs no space: the upload may have failed because the drive is full. Other drives need a copy.
    await link(path, copy.path).catch(async () => atomicWriteFile(copy.path, await readFile(path)));
    await this.add(copy);
    const entry = this.#entryOf(copy);
    try {
      const result = await deletePhoto();
      this.#leftovers.add(entry);
      void this.storeLeftovers();
      return result;
    } catch (error) {
      // The photo stays, and its upload may still succeed.
      await this.#delete(entry, copy.path);
      throw error;
    }
  }

  /** Call when the user has deleted the photo. Never rejects. */
  remove(photo: Pick<PendingPhoto, "path">): Promise<void> {
    return this.#removeEntry(this.#entryOf(photo));
  }

  /**
   * Deletes the photos without an entry. The page shows a stored photo until the examination ends, so the file
   * outlives its entry. Call before the first photo is taken.
   */
  deleteStoredPhotos(): void {
    if (!existsSync(this.#photos)) return;
    try {
      // Throws if the journal cannot be read; otherwise every photo would count as stored.
      const unsaved = new Set(readdirSync(this.#journal).map((name) => basename(name, ".json")));
      for (const name of readdirSync(this.#photos))
        if (!unsaved.has(name)) rmSync(join(this.#photos, name), { recursive: true, force: true });
    } catch (error) {
      log.warn("Could not delete the stored photos of earlier runs", describeError(error));
    }
  }

  /** Stores a photo of the open examination. A success shows that the server works again, also for other photos. */
  async upload(request: Partial<ImageUploadRequest>, photo: PendingPhoto): Promise<ImageUploadResult> {
    const result = await this.#upload(request, photo);
    if (this.#retry) void this.storeLeftovers();
    return result;
  }

  /**
   * After a restart, the page asks again for photos that are stored or on their way. They are not sent twice: the server
   * may ignore the idempotency key, or the image may have been deleted since.
   */
  #upload(request: Partial<ImageUploadRequest>, photo: PendingPhoto): Promise<ImageUploadResult> {
    const key = uploadKey(request.submissionId, photo);
    const upload = this.#uploads.get(key) ?? this.#uploadNow(request, photo);
    this.#uploads.set(key, upload);
    upload.catch(() => this.#uploads.delete(key));
    return upload;
  }

  async #uploadNow(request: Partial<ImageUploadRequest>, photo: PendingPhoto): Promise<ImageUploadResult> {
    const { submissionId: remoteSubmissionId, organizationId: remoteOrganizationId = null } = request;
    this.#sent.set(photo.path, { ...photo, remoteSubmissionId, remoteOrganizationId });
    const { mtimeMs } = await stat(photo.path);
    const result = await this.#options.submissions.uploadSubmissionImage(request, photo);
    // While the examination is open, the page tells the user that measurements drawn during the upload are missing.
    const hasEnded = this.#leftovers.has(this.#entryOf(photo));
    if (hasEnded && (await stat(photo.path)).mtimeMs !== mtimeMs) return this.#uploadNow(request, photo);
    if (!photo.deletedAt) await this.remove(photo);
    return result;
  }

  /** Call with the temporary photos of an examination that has ended. Stored photos are deleted, the others stored. */
  takeOver(photos: readonly Pick<PendingPhoto, "path">[]): void {
    const known = this.#leftovers.size;
    for (const photo of photos) {
      const entry = this.#entryOf(photo);
      if (existsSync(entry)) this.#leftovers.add(entry);
      else void this.#delete(entry, photo.path);
    }
    if (this.#leftovers.size > known) void this.storeLeftovers();
  }

  /** Call after the start and after each sign-in. Never rejects. */
  storeLeftovers(pauseMs = FIRST_PAUSE_MS): Promise<void> {
    this.#lastPass = this.#lastPass
      .then(() => this.#storeAll(pauseMs))
      .catch((error: unknown) =>
        log.warn("Could not store the photos of earlier runs", describeError(error)),
      );
    return this.#lastPass;
  }

  /** If photos wait for something that can end without a new user or a restart, the next pass follows after the pause. */
  async #storeAll(pauseMs: number): Promise<void> {
    clearTimeout(this.#retry);
    this.#retry = undefined;
    const photos = new Map([...this.#leftovers].map((entry) => [entry, this.#read(entry)]));
    const waiting = new Map<string, WaitingReason>();
    for (const [entry, photo] of photos)
      waiting.set(entry, this.#isOfOtherCloud(photo) ? "waitingElsewhere" : "waitingForServer");
    const unfinished = () => [...waiting].filter(([entry]) => this.#leftovers.has(entry));
    const report = () => this.#report(unfinished().filter(([entry]) => !photos.get(entry)!.deletedAt));
    const deletions = [...photos.values()].filter(({ deletedAt }) => deletedAt);
    const deleted = new Set(deletions.map(({ metadata }) => metadata.captureUuid));
    const refused = new Map<PendingPhoto, string>();
    let retryAfterMs = 0;
    for (const [entry, photo] of photos) {
      if (!existsSync(photo.path)) {
        log.error("The file of a photo that was not stored is missing", { entry, path: photo.path });
        await this.#removeEntry(entry);
        continue;
      }
      if (!photo.deletedAt && deleted.has(photo.metadata.captureUuid)) {
        // The program ended during the user's deletion of the photo.
        await this.#delete(entry, photo.path);
        continue;
      }
      if (waiting.get(entry) === "waitingElsewhere") continue;
      const late = setTimeout(report, REPORT_AFTER_MS);
      try {
        if ((await this.#store(photo)) || photo.deletedAt) await this.#delete(entry, photo.path);
        else {
          waiting.set(entry, "waitingForAcceptance");
          refused.set(photo, entry);
        }
      } catch (error) {
        log.warn("Could not store a photo of an earlier run", describeError(error));
        waiting.set(entry, this.#waitingReason(error, photo));
        if (!isOutage(error)) continue;
        // The next pass starts with another photo, in case only this one makes the server fail.
        this.#leftovers.delete(entry);
        this.#leftovers.add(entry);
        retryAfterMs = Math.min(Number(Object(error).retryAfterMs) || 0, MAX_RETRY_AFTER_MS);
        break;
      } finally {
        clearTimeout(late);
      }
    }
    await this.#keepRefused(refused);
    report();
    // A slow upload can also end with 401 because its session was renewed meanwhile.
    const retried: WaitingReason[] = ["waitingForServer", "waitingForSpace", "waitingForSignIn"];
    if (!unfinished().some(([, reason]) => retried.includes(reason))) return;
    const nextPass = () => void this.storeLeftovers(Math.min(2 * pauseMs, MAX_PAUSE_MS));
    this.#retry = setTimeout(nextPass, Math.max(pauseMs, retryAfterMs)).unref();
  }

  /**
   * Stores the photo, or deletes the image of a deleted one. Resolves to false if the submission never can have the photo.
   * Rejects if a later attempt may succeed.
   */
  async #store(photo: PendingPhoto & Account): Promise<boolean> {
    const { remoteSubmissionId: submissionId, remoteOrganizationId: organizationId } = photo;
    if (!submissionId) return false;
    const request = { submissionId, organizationId };
    try {
      if (photo.deletedAt) await this.#deleteImage(request, photo);
      else await this.#upload(request, photo);
      const done = photo.deletedAt
        ? "Deleted the image of a deleted photo"
        : "Stored a photo of an earlier run";
      log.info(done, { submissionId, captureId: photo.id });
      return true;
    } catch (error) {
      // The API responds with 404 to a user without access, too, and so does another database.
      const isGone =
        hasHttpStatus(error, 404, 410) &&
        // Empty if the session does not tell its user.
        photo.userId !== "" &&
        photo.userId === this.#options.account().userId &&
        !this.#isOfOtherDatabase(photo);
      if (!isGone && !isFinalUploadRefusal(error)) throw error;
      // Rejects while a gateway responds in the place of the API.
      const submission = await this.#options.submissions.getSubmission(request).catch((reason: unknown) => {
        if (!hasHttpStatus(reason, 404, 410)) throw reason;
      });
      if (isGone && submission) throw unconfirmedResponse();
      return false;
    }
  }

  /** Deletes the image that an upload of the photo has created, if any. */
  async #deleteImage(request: Payload<"cloud:get-submission">, photo: PendingPhoto): Promise<void> {
    const { submissions } = this.#options;
    const key = uploadKey(request.submissionId, photo);
    const stored = await this.#uploads.get(key)?.catch(() => undefined);
    if (!stored) {
      const { images } = await submissions.getSubmission(request);
      // Some servers do not keep the file name.
      const mayExist = images.some(({ imageFileName }) => [photo.fileName, null].includes(imageFileName));
      if (!mayExist) {
        if (Date.now() < photo.deletedAt! + LATE_STORAGE_MS)
          throw new Error("The server may still store the deleted photo");
        return;
      }
    }
    // The idempotency key makes the server respond to a repeated upload with the image of the first one.
    const { imageId } = stored ?? (await this.#upload(request, photo));
    await submissions.deleteSubmissionImage({ ...request, imageId });
    this.#uploads.delete(key);
  }

  /** Keeps photos in session folders. The others stay in the journal. */
  async #keepRefused(refused: ReadonlyMap<PendingPhoto, string>): Promise<void> {
    if (refused.size === 0) return;
    try {
      const kept = await this.#options.keepRefusedPhotos([...refused.keys()]);
      for (const photo of kept) await this.#delete(refused.get(photo)!, photo.path);
    } catch (error) {
      log.warn("Could not keep the refused photos of earlier runs", describeError(error));
    }
  }

  /** Each reason is reported once in a run. */
  #report(waiting: [entry: string, reason: WaitingReason][]): void {
    const counts = new Map<WaitingReason, number>();
    for (const [, reason] of waiting) counts.set(reason, (counts.get(reason) ?? 0) + 1);
    const isNew = [...counts.keys()].some((reason) => !this.#reported.has(reason));
    for (const reason of counts.keys()) this.#reported.add(reason);
    if (!isNew) return;
    log.warn("Photos of earlier examinations are not stored yet", Object.fromEntries(counts));
    this.#options.reportWaitingPhotos(counts);
  }

  #waitingReason(error: unknown, photo: Account): WaitingReason {
    const { httpStatus, code } = Object(error);
    if (httpStatus === 401) return "waitingForSignIn";
    if (code === "STORAGE_FULL") return "waitingForSpace";
    if (isQuotaRefusal(error)) return "waitingForQuota";
    if ([404, 410].includes(httpStatus) && this.#isOfOtherDatabase(photo)) return "waitingElsewhere";
    if ([403, 404, 410].includes(httpStatus)) return "waitingForPermission";
    // Without a status, the server did not respond.
    const isTemporary = !httpStatus || httpStatus >= 500 || isTransientUploadHttpStatus(httpStatus);
    return isTemporary ? "waitingForServer" : "waitingForAcceptance";
  }

  #isOfOtherCloud({ remoteSubmissionId, apiURL }: PendingPhoto & Account): boolean {
    // A server that introduces https keeps its records.
    const known = [apiURL, apiURL?.replace(/^http:/, "https:")];
    return Boolean(remoteSubmissionId) && !known.includes(this.#options.account().apiURL);
  }

  #isOfOtherDatabase({ databaseId }: Account): boolean {
    const { databaseId: current } = this.#options.account();
    return Boolean(databaseId && current && databaseId !== current);
  }

  /** The entry's name still tells where its photo is if the entry is damaged, or if the user's profile was moved. */
  #read(entry: string): PendingPhoto & Account {
    const photo = readJsonFile(entry) as (PendingPhoto & Account) | undefined;
    if (photo?.path && existsSync(photo.path)) return photo;
    const [path = photo?.path ?? ""] = filesIn(join(this.#photos, basename(entry, ".json")), ".jpeg");
    return { id: path, fileName: basename(path), metadata: {}, ...photo, path };
  }

  async #delete(entry: string, path: string): Promise<void> {
    await this.#removeEntry(entry);
    await rm(path)
      .then(() => rmdir(dirname(path)))
      .catch((error: unknown) => log.warn("Could not delete a stored photo", describeError(error)));
  }

  async #removeEntry(entry: string): Promise<void> {
    this.#leftovers.delete(entry);
    await removeFile(entry).catch((error: unknown) =>
      log.warn("Could not remove a pending upload", describeError(error)),
    );
  }

  /** Each temporary photo has a folder of its own, whose name sorts by time. */
  #entryOf({ path }: Pick<PendingPhoto, "path">): string {
    return join(this.#journal, `${basename(dirname(path))}.json`);
  }
}

const uploadKey = (submissionId: string | undefined, { metadata, path }: PendingPhoto) =>
  `${submissionId} ${metadata.captureUuid ?? path}`;

/** Whether the server fails for every record, so that further requests can wait. */
function isOutage(error: unknown): boolean {
  const { httpStatus } = Object(error);
  return httpStatus ? OUTAGE_STATUSES.includes(httpStatus) : isTransientNetworkError(error);
}

function filesIn(folder: string, extension: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => name.endsWith(extension))
      .sort()
      .map((name) => join(folder, name));
  } catch {
    return [];
  }
}
