import { existsSync, readdirSync, rmSync } from "node:fs";
import { rm, rmdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { ImageUploadRequest, ImageUploadResult } from "../../shared/contract/index.ts";
import {
  isFinalUploadRefusal,
  isQuotaRefusal,
  isTransientUploadHttpStatus,
} from "../../shared/upload-retry-policy.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { atomicWriteFile, makeFolderSync, removeFile } from "../foundation/atomic-file.ts";
import { temporaryCaptureRoot } from "../foundation/capture-paths.ts";
import { readJsonFile } from "../foundation/json-file.ts";
import { hasHttpStatus } from "./api/http.ts";
import type { Submissions, UploadedCapture } from "./records/submissions.ts";

const log = createLogger("pending-uploads");
const RETRY_MS = 60_000;

export interface PendingPhoto extends UploadedCapture {
  remoteSubmissionId?: string | null;
  remoteOrganizationId?: string | null;
}

/** Written to each entry: a photo goes only to the cloud or the local database that it was taken for. */
export interface Account {
  /** Undefined in local mode, whose URL changes with every start. */
  apiURL?: string;
  /** Undefined in local mode, which has one user. */
  userId?: string;
  /** Identifies the database of local mode. An entry without it matches every database. */
  databaseId?: string;
}

/** Why a photo is not stored yet. Each reason is the key of its text. */
export type WaitingReason =
  | "waitingForSignIn"
  | "waitingForServer"
  | "waitingForPermission"
  | "waitingForQuota"
  | "waitingForAcceptance"
  | "waitingElsewhere";

interface PendingUploadsOptions {
  /** The user-data folder. */
  storageDir: string;
  submissions: Pick<Submissions, "uploadSubmissionImage">;
  /** The cloud in use, and the user who is signed in or was last. */
  account(): Account;
  /** Copies photos to where the user finds them, and tells the user. Resolves to the photos copied. */
  keepRefusedPhotos(photos: PendingPhoto[]): Promise<PendingPhoto[]>;
  /** Tells the user how many photos of earlier examinations wait for each reason. */
  reportWaitingPhotos(counts: ReadonlyMap<WaitingReason, number>): void;
}

/**
 * A journal of the photos that were taken for a submission and are not stored yet, one file for each photo.
 * The page's upload queue ends with the program; the next run stores what the journal still lists.
 */
export class PendingUploads {
  readonly #options: PendingUploadsOptions;
  readonly #journal: string;
  readonly #photos: string;
  /** The entries of earlier runs and of ended examinations. The others belong to the page's queue. */
  readonly #leftovers: Set<string>;
  readonly #reported = new Set<WaitingReason>();
  /** The uploads of this run that have not failed, by submission and capture UUID. */
  readonly #uploads = new Map<string, Promise<ImageUploadResult>>();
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

  /** Call when the photo has been stored, or deleted by the user. Never rejects. */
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

  /**
   * Stores a photo of this run. After a restart, the page asks again for photos that are stored or on their way. They
   * are not sent twice: the server may ignore the idempotency key, or the image may have been deleted since.
   */
  upload(request: Partial<ImageUploadRequest>, photo: PendingPhoto): Promise<ImageUploadResult> {
    const key = `${request.submissionId} ${photo.metadata.captureUuid}`;
    const upload = this.#uploads.get(key) ?? this.#uploadNow(request, photo);
    this.#uploads.set(key, upload);
    upload.catch(() => this.#uploads.delete(key));
    return upload;
  }

  async #uploadNow(request: Partial<ImageUploadRequest>, photo: PendingPhoto): Promise<ImageUploadResult> {
    const result = await this.#options.submissions.uploadSubmissionImage(request, photo);
    await this.remove(photo);
    return result;
  }

  /** Call at the end of an examination. Photos that still have an entry are treated like those of an earlier run. */
  takeOver(photos: readonly Pick<PendingPhoto, "path">[]): void {
    const entries = photos.map((photo) => this.#entryOf(photo)).filter((entry) => existsSync(entry));
    for (const entry of entries) this.#leftovers.add(entry);
    if (entries.length > 0) void this.storeLeftovers();
  }

  /** Call after the start and after each sign-in. Never rejects. */
  storeLeftovers(): Promise<void> {
    this.#lastPass = this.#lastPass
      .then(() => this.#storeAll())
      .catch((error: unknown) =>
        log.warn("Could not store the photos of earlier runs", describeError(error)),
      );
    return this.#lastPass;
  }

  async #storeAll(): Promise<void> {
    clearTimeout(this.#retry);
    const { submissions, account } = this.#options;
    const refused = new Map<PendingPhoto, string>();
    const waiting: WaitingReason[] = [];
    for (const entry of this.#leftovers) {
      const photo = this.#read(entry);
      const { path, remoteSubmissionId: submissionId, remoteOrganizationId: organizationId } = photo;
      if (!existsSync(path)) {
        log.error("The file of a photo that was not stored is missing", { entry, path });
        await this.#removeEntry(entry);
      } else if (!submissionId) {
        refused.set(photo, entry);
      } else if (isTakenElsewhere(photo, account())) {
        log.info("Kept a photo that was taken for another cloud or storage folder", { entry });
        waiting.push("waitingElsewhere");
      } else {
        try {
          await submissions.uploadSubmissionImage({ submissionId, organizationId }, photo);
          log.info("Stored a photo of an earlier run", { submissionId, captureId: photo.id });
          await this.#delete(entry, path);
        } catch (error) {
          log.warn("Could not store a photo of an earlier run", describeError(error));
          const isOwnUser = photo.userId === account().userId;
          if (isFinalRefusal(error, isOwnUser)) refused.set(photo, entry);
          else waiting.push(waitingReason(error));
        }
      }
    }
    if (waiting.includes("waitingForServer"))
      this.#retry = setTimeout(() => void this.storeLeftovers(), RETRY_MS).unref();
    const kept = await this.#keepRefused(refused);
    this.#report([...waiting, ...Array(refused.size - kept).fill("waitingForAcceptance")]);
  }

  /** Resolves to the number of photos that are now in a session folder. */
  async #keepRefused(refused: ReadonlyMap<PendingPhoto, string>): Promise<number> {
    if (refused.size === 0) return 0;
    try {
      const kept = await this.#options.keepRefusedPhotos([...refused.keys()]);
      for (const photo of kept) await this.#delete(refused.get(photo)!, photo.path);
      return kept.length;
    } catch (error) {
      log.warn("Could not keep the refused photos of earlier runs", describeError(error));
      return 0;
    }
  }

  /** Each reason is reported once in a run. */
  #report(waiting: readonly WaitingReason[]): void {
    const counts = new Map<WaitingReason, number>();
    for (const reason of waiting) counts.set(reason, (counts.get(reason) ?? 0) + 1);
    const isNew = waiting.some((reason) => !this.#reported.has(reason));
    for (const reason of waiting) this.#reported.add(reason);
    if (!isNew) return;
    log.warn("Photos of earlier examinations are not stored yet", Object.fromEntries(counts));
    this.#options.reportWaitingPhotos(counts);
  }

  /** The name of a damaged entry still tells where its photo is. */
  #read(entry: string): PendingPhoto & Account {
    const photo = readJsonFile(entry) as (PendingPhoto & Account) | undefined;
    if (photo?.path) return photo;
    const [path = ""] = filesIn(join(this.#photos, basename(entry, ".json")), ".jpeg");
    return { id: path, path, fileName: basename(path), metadata: {} };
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

function isTakenElsewhere(photo: Account, current: Account): boolean {
  const isOtherDatabase = photo.databaseId && current.databaseId && photo.databaseId !== current.databaseId;
  return photo.apiURL !== current.apiURL || Boolean(isOtherDatabase);
}

/**
 * Whether no later attempt can succeed. The API responds with 404 to a user without access, too, so only a response to
 * the photo's own user tells that the submission is gone.
 */
const isFinalRefusal = (error: unknown, isOwnUser: boolean) =>
  isFinalUploadRefusal(error) || (isOwnUser && hasHttpStatus(error, 404, 410));

function waitingReason(error: unknown): WaitingReason {
  const { httpStatus } = Object(error);
  if (httpStatus === 401) return "waitingForSignIn";
  if (isQuotaRefusal(error)) return "waitingForQuota";
  if ([403, 404, 410].includes(httpStatus)) return "waitingForPermission";
  // Without a status, the server did not respond.
  const isTemporary = !httpStatus || httpStatus >= 500 || isTransientUploadHttpStatus(httpStatus);
  return isTemporary ? "waitingForServer" : "waitingForAcceptance";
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
