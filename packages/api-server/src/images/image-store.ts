import { randomUUID } from "node:crypto";
import type { SubmissionImage } from "../contract.ts";
import { type Database, sql } from "../database.ts";
import { ApiError, notFound } from "../errors.ts";
import type { ImageFiles, ImageKey } from "./image-files.ts";
import { hashPicture, readJpegMetadata } from "./jpeg-metadata.ts";

export interface Upload {
  submissionId: string;
  idempotencyKey: string;
  imageType: string;
  quadrant: string;
  fileName: string;
  bytes: Uint8Array;
}

const IMAGE = sql`json_strip_nulls(json_build_object(
  'imageId', id, 'imageType', image_type, 'quadrant', quadrant,
  'imageFileName', file_name, 'imageMimeType', 'image/jpeg', 'imageWidth', width, 'imageHeight', height,
  'augments', magnification,
  'measurementReference', json_build_object('sourceName', source_name, 'widthMillimeters', width_millimeters)
)) AS image`;

/**
 * Keeps rows and files in step. A file is written before its row and deleted after it, so a crash can leave
 * an unused file but never a row without its photo. Callers check the user's rights.
 */
export class ImageStore {
  readonly #db: Database;
  readonly #files: ImageFiles;

  constructor(db: Database, files: ImageFiles) {
    this.#db = db;
    this.#files = files;
  }

  /** In the order of their upload. */
  async list(submissionId: string): Promise<SubmissionImage[]> {
    const rows = await this.#db.all<{ image: SubmissionImage }>(sql`
      SELECT ${IMAGE} FROM images WHERE submission_id = ${submissionId} ORDER BY created_at, id`);
    return rows.map((row) => row.image);
  }

  /**
   * Stores the photo durably. A repeated upload returns the image that the first one created, but replaces its
   * file: the user may have measured the photo since the first upload, whose confirmation was lost.
   */
  async add(upload: Upload): Promise<SubmissionImage> {
    const { submissionId, idempotencyKey, imageType, quadrant, fileName, bytes } = upload;
    const { width, height, magnification, widthMillimeters, sourceName } = readJpegMetadata(bytes);
    const sha256 = hashPicture(bytes);
    const key = { submissionId, imageId: randomUUID() };

    await this.#files.write(key, bytes);
    // The file stays when this statement fails: after a lost connection the row may exist all the same.
    // The no-op update makes a conflict return the existing row, also one inserted concurrently.
    const stored = (await this.#db.first<{ image: SubmissionImage; sha256: Buffer }>(sql`
      INSERT INTO images (id, submission_id, idempotency_key, sha256, image_type, quadrant, file_name,
        width, height, magnification, width_millimeters, source_name)
      VALUES (${key.imageId}, ${submissionId}, ${idempotencyKey}, ${sha256}, ${imageType}, ${quadrant},
        ${fileName}, ${width}, ${height}, ${magnification}, ${widthMillimeters}, ${sourceName})
      ON CONFLICT (submission_id, idempotency_key) DO UPDATE SET sha256 = images.sha256
      RETURNING ${IMAGE}, sha256`))!;

    const { image } = stored;
    if (image.imageId === key.imageId) return image;
    const isRepetition =
      stored.sha256.equals(sha256) &&
      image.imageType === imageType &&
      image.quadrant === quadrant &&
      image.augments === magnification &&
      image.measurementReference.widthMillimeters === widthMillimeters;
    if (!isRepetition) {
      await this.#files.remove(key);
      throw new ApiError(409, "This idempotency key was already used for a different upload");
    }
    await this.#files.move(key, { submissionId, imageId: image.imageId });
    return image;
  }

  async read(key: ImageKey) {
    const file = await this.#files.open(key);
    if (!file) throw notFound("Image");
    return { size: (await file.stat()).size, stream: file.createReadStream() };
  }

  async delete(key: ImageKey): Promise<void> {
    const deleted = await this.#db.first(sql`
      DELETE FROM images WHERE submission_id = ${key.submissionId} AND id = ${key.imageId} RETURNING id`);
    if (!deleted) throw notFound("Image");
    await this.#files.remove(key);
  }
}
