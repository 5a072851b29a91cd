/*
 * Takes in images for a submission, lists signed download links for them, deletes them and serves
 * their bytes. The session-bound routes check the submission through requireSubmission before they
 * touch the ImageStore, with "edit" for upload and delete and "read" for the links. A link made by
 * the presigned-url route carries the submission and image ids in its token, which downloadRoutes
 * later verifies to find the image. That route sits in a separate plugin so that it can be
 * registered outside the session check.
 */
import multipart from "@fastify/multipart";
import type { FastifyRequest } from "fastify";
import { Type } from "typebox";
import type { ImageLinks } from "../contract.ts";
import type { Database } from "../database.ts";
import { ApiError, invalidInput } from "../errors.ts";
import { DOWNLOAD_PATH, type DownloadLinks } from "../images/download-links.ts";
import type { ImageStore } from "../images/image-store.ts";
import { Code, Id, type Routes } from "./common.ts";
import { requireSubmission, SubmissionParams } from "./submissions.ts";

const MAX_IMAGE_BYTES = 50 * 1024 * 1024;
const IMAGES = "/submissions/:submissionId/images";

const uploadSchema = {
  params: Type.Object({ submissionId: Id, imageType: Type.Optional(Code), quadrant: Type.Optional(Code) }),
  // A structured-field string, that is, in double quotes.
  headers: Type.Object({ "idempotency-key": Type.String({ pattern: '^"[\\w-]{1,100}"$' }) }),
};

/** Reads the form to its end, so that a request that was cut off stores nothing. */
async function readImagePart(request: FastifyRequest): Promise<{ fileName: string; bytes: Buffer }> {
  // Stays undefined unless a file part named "image" arrives, which the checks after the loop rely
  // on.
  let image: { fileName: string; bytes: Buffer } | undefined;
  try {
    for await (const part of request.files()) {
      // Buffering each file also drains its stream; the parser would not move on past an unread
      // file. A file over the size limit makes this throw.
      const bytes = await part.toBuffer();
      if (part.fieldname === "image") image = { fileName: part.filename, bytes };
    }
  } catch (error) {
    // Only the size limit gets its own status; other failures of the loop, such as a second file
    // or a truncated body, become the general input error.
    if (error instanceof request.server.multipartErrors.RequestFileTooLargeError)
      throw new ApiError(413, `The image is larger than ${MAX_IMAGE_BYTES} bytes`, "IMAGE_TOO_LARGE");
    throw invalidInput("The request is not a complete multipart form with one file");
  }
  if (!image) throw new ApiError(400, 'The form has no "image" part', "IMAGE_MANDATORY");
  if (!image.fileName) throw new ApiError(400, "The image has no file name", "IMAGE_FILENAME_MANDATORY");
  return image;
}

export const imageRoutes: Routes<{ db: Database; images: ImageStore; links: DownloadLinks }> = async (
  app,
  { db, images, links },
) => {
  await app.register(multipart, {
    limits: { fileSize: MAX_IMAGE_BYTES, files: 1, fields: 10, fieldSize: 1000 },
  });

  // Position may be left out, given in part or given in full. Code admits upper case only, so the
  // literal "quadrant" segment cannot be confused with an image type.
  for (const position of ["", "/:imageType", "/quadrant/:quadrant", "/:imageType/quadrant/:quadrant"])
    app.post(IMAGES + position, { schema: uploadSchema }, async (request) => {
      const { submissionId, imageType = "UNKNOWN", quadrant = "NONE" } = request.params;
      // Comes before the form is read, so a user without the right to edit does not make the
      // server buffer the image.
      await requireSubmission(db, request.access, submissionId, "edit");
      // The schema guarantees the surrounding quotes, so '"abc-1"' becomes abc-1.
      const idempotencyKey = request.headers["idempotency-key"].slice(1, -1);
      // The spread awaits the whole form before add is called, so a form that fails to parse never
      // reaches the store.
      return images.add({
        submissionId,
        idempotencyKey,
        imageType,
        quadrant,
        ...(await readImagePart(request)),
      });
    });

  app.get(
    `${IMAGES}/files/size/FULL/presigned-url`,
    { schema: { params: SubmissionParams } },
    async ({ access, params: { submissionId } }) => {
      await requireSubmission(db, access, submissionId, "read");
      const result: ImageLinks = {};
      for (const { imageId } of await images.list(submissionId))
        result[imageId] = { url: await links.sign({ submissionId, imageId }) };
      return result;
    },
  );

  app.delete(
    `${IMAGES}/:imageId`,
    { schema: { params: Type.Object({ submissionId: Id, imageId: Id }) } },
    async ({ access, params }, reply) => {
      await requireSubmission(db, access, params.submissionId, "edit");
      await images.delete(params);
      return reply.code(204).send();
    },
  );
};

/** Needs no session: the link's signature is the permission. */
export const downloadRoutes: Routes<{ images: ImageStore; links: DownloadLinks }> = async (
  app,
  { images, links },
) => {
  app.get(
    DOWNLOAD_PATH,
    { schema: { querystring: Type.Object({ token: Type.String() }) } },
    async ({ query }, reply) => {
      // The ids come from the verified token alone. If verify throws, nothing is read.
      const { size, stream } = await images.read(await links.verify(query.token));
      return (
        reply
          .type("image/jpeg")
          .header("content-length", size)
          // The capture screen draws these images on a canvas and reads their metadata.
          .header("access-control-allow-origin", "*")
          .header("cross-origin-resource-policy", "cross-origin")
          .send(stream)
      );
    },
  );
};
