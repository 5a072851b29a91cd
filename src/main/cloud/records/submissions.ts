import { readFile } from "node:fs/promises";
import { MIME_IMAGE_JPEG, PRIVATE_WORKSPACE_ID } from "../../../shared/constants.ts";
import type {
  CaptureRecord,
  ImageDeleteResult,
  ImageUploadRequest,
  ImageUploadResult,
  Payload,
  PresignedImageUrlMap,
  SubmissionCreateRequest,
  SubmissionCreateResult,
  SubmissionDetails,
} from "../../../shared/contract/index.ts";
import {
  organizationAllowsSubmissionDescription,
  validateOrganizationSubmissionName,
} from "../../../shared/organization-input-rules.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { captureUploadIdempotencyHeaders } from "../../foundation/capture-uuid.ts";
import { isRecord, nowMillis, safeString } from "../../foundation/utils.ts";
import { type ApiClient, apiPath } from "../api/api-client.ts";
import { hasHttpStatus, unconfirmedResponse } from "../api/http.ts";
import type { Organizations } from "./organizations.ts";
import { asRecord, normalizeId, toImage, toSubmission } from "./responses.ts";

const log = createLogger("auth-service");
const UPLOAD_REQUEST_TIMEOUT_MS = 120_000;

export type UploadedCapture = Pick<CaptureRecord, "id" | "path" | "fileName"> & {
  metadata: Partial<Pick<CaptureRecord["metadata"], "finger" | "fingerSector" | "captureUuid">>;
};

/** Submissions (capillaroscopies) and their images. */
export class Submissions {
  readonly #api: ApiClient;
  readonly #organizations: Organizations;

  constructor(api: ApiClient, organizations: Organizations) {
    this.#api = api;
    this.#organizations = organizations;
  }

  async createSubmission(request: Partial<SubmissionCreateRequest>): Promise<SubmissionCreateResult> {
    const organizationId = safeString(request.organizationId) || PRIVATE_WORKSPACE_ID;
    const policy = await this.#organizations.getOrganizationInputPolicy(organizationId);
    const { valid, name, messageKey, invalidConfiguredRegex } = validateOrganizationSubmissionName(
      request.name,
      policy,
    );
    if (!name) throw new Error("Submission name is required");
    if (!valid) {
      throw new Error(
        `Submission name does not match organization requirements${messageKey && ` (${messageKey})`}`,
      );
    }
    if (invalidConfiguredRegex) {
      log.warn("Ignoring malformed organization submission-name regex", { organizationId, messageKey });
    }
    const allowsDescription = organizationAllowsSubmissionDescription(policy);
    if (!allowsDescription) {
      log.info("Omitting submission description disabled by organization policy", { organizationId });
    }
    const response = await this.#api.postJson("submissions", organizationId, {
      name,
      type: safeString(request.type) || "DIAGNOSIS",
      description: allowsDescription ? safeString(request.description) : undefined,
      patientId: safeString(request.patientId) || undefined,
      projectId: safeString(request.projectId) || undefined,
      folderId: safeString(request.folderId) || undefined,
    });
    return { submissionId: normalizeId(response) || normalizeId(asRecord(response).submissionId) };
  }

  /** Fails with 404 only if the API itself does. A gateway responds with 404 while the API behind it is down. */
  async getSubmission(request: Partial<Payload<"cloud:get-submission">>): Promise<SubmissionDetails> {
    const id = required(request, "submissionId");
    const { organizationId } = request;
    const read = async () =>
      toSubmission(await this.#api.requestJson(apiPath`submissions/${id}`, { organizationId }), id);
    try {
      return await read();
    } catch (error) {
      if (!hasHttpStatus(error, 404, 410)) throw error;
      await this.#organizations.list().catch(() => {
        throw unconfirmedResponse();
      });
      return read();
    }
  }

  /** Makes one attempt. Repeating a failed upload is safe: the capture's UUID is the idempotency key. */
  async uploadSubmissionImage(
    request: Partial<ImageUploadRequest>,
    capture: UploadedCapture,
  ): Promise<ImageUploadResult> {
    const submissionId = required(request, "submissionId");
    if (!capture.path) throw new Error("Capture file is required");
    const bytes = await readFile(capture.path);
    const { finger, fingerSector, captureUuid } = capture.metadata;
    const fileName = safeString(capture.fileName) || `${capture.id || Date.now()}.jpeg`;
    const imageType = safeString(request.imageType) || safeString(finger).toUpperCase();
    const quadrant = safeString(request.quadrant) || safeString(fingerSector).toUpperCase() || "NONE";
    const headers = captureUploadIdempotencyHeaders(captureUuid);

    const body = new FormData();
    body.append("image", new Blob([bytes], { type: MIME_IMAGE_JPEG }), fileName);
    if (request.evaluate !== false) body.append("evaluate", "true");
    let path = apiPath`submissions/${submissionId}/images`;
    if (imageType) path += apiPath`/${imageType}`;
    if (quadrant !== "NONE") path += apiPath`/quadrant/${quadrant}`;

    const upload = { submissionId, captureId: capture.id, fileName };
    log.info("Submission image upload started", { ...upload, bytes: bytes.length, imageType, quadrant });
    const start = nowMillis();
    try {
      const response = await this.#api
        .requestJson(path, {
          method: "POST",
          organizationId: request.organizationId,
          headers,
          body,
          timeoutMs: UPLOAD_REQUEST_TIMEOUT_MS,
        })
        .catch((error: unknown) => {
          if (error instanceof SyntaxError) return null;
          throw error;
        });
      const image = toImage(response);
      const imageId = image?.imageId ?? normalizeId(response);
      // A gateway's maintenance page can have the status 200. Only an image id proves that the photo is stored.
      if (!/^\S+$/.test(imageId))
        throw Object.assign(new Error("The response names no image"), { httpStatus: 503, retryable: true });
      log.info("Submission image upload completed", { ...upload, imageId, durationMs: nowMillis() - start });
      return { submissionId, imageId, image };
    } catch (error) {
      const durationMs = nowMillis() - start;
      log.warn("Submission image upload failed", { ...upload, durationMs, error: describeError(error) });
      throw error;
    }
  }

  async getSubmissionImagesPresignedUrls(
    id?: string,
    organizationId?: string | null,
  ): Promise<PresignedImageUrlMap> {
    const submissionId = safeString(id);
    if (!submissionId) {
      log.warn("getSubmissionImagesPresignedUrls: empty submissionId");
      return {};
    }
    const path = apiPath`submissions/${submissionId}/images/files/size/FULL/presigned-url?responseMode=PRESIGNED_URL`;
    log.info("getSubmissionImagesPresignedUrls: requesting", { submissionId, path });
    const response = await this.#api.requestJson(path, { organizationId });
    if (!isRecord(response)) {
      const shape = { type: typeof response, isArray: Array.isArray(response) };
      log.warn("getSubmissionImagesPresignedUrls: unexpected response shape", { submissionId, ...shape });
      return {};
    }
    const urls = Object.entries(response).map(([imageId, file]) => [imageId, asRecord(file).url]);
    return Object.fromEntries(urls.filter(([, url]) => typeof url === "string"));
  }

  async deleteSubmissionImage(
    request: Partial<Payload<"cloud:delete-submission-image">>,
  ): Promise<ImageDeleteResult> {
    const submissionId = required(request, "submissionId");
    const imageId = required(request, "imageId");
    const path = apiPath`submissions/${submissionId}/images/${imageId}`;
    try {
      await this.#api.send(path, { method: "DELETE", organizationId: request.organizationId });
    } catch (error) {
      if (!hasHttpStatus(error, 404)) throw error;
      // The image can be gone, for example after an attempt whose response was lost. But the API also responds with 404
      // to a user without access, and a gateway does while the API is down.
      const { images } = await this.getSubmission(request);
      if (images.some((image) => image.imageId === imageId)) throw error;
    }
    return { deleted: true, submissionId, imageId };
  }
}

function required<Request>(request: Request, key: keyof Request & string): string {
  const value = safeString(request[key]);
  if (!value) throw new Error(`${key} is required`);
  return value;
}
