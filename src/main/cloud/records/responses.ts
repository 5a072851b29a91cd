// Turns the API's JSON into the records of the contract. A missing or mistyped member becomes an empty value.
import type {
  CloudFolderNode,
  CloudOrganization,
  CloudPatient,
  CloudProject,
  SubmissionDetails,
  SubmissionImage,
} from "../../../shared/contract/index.ts";
import { isRecord, safeString } from "../../foundation/utils.ts";

/**
 * `toProject` treats this one and `UPDATE` as including the two narrower permissions below.
 */
const PROJECT_ACL_ADMIN = "ADMIN";
const PROJECT_ACL_UPDATE = "UPDATE";
const PROJECT_ACL_CREATE_SUBMISSIONS = "CREATE_SUBMISSIONS";
const PROJECT_ACL_CREATE_FOLDERS = "CREATE_FOLDERS";

/**
 * Lets callers map or iterate over any response: null, an object or a missing member counts as an
 * empty list.
 */
export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const asRecord = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
/**
 * Because empty text becomes null, callers can chain alternatives with `??`.
 */
const textOrNull = (value: unknown) => safeString(value) || null;
/**
 * Accepts numeric text, so `"640"` gives 640. A missing member converts to NaN and gives null, as
 * does infinity.
 */
const numberOrNull = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : null);

/** The API sends an id either bare or as the `id` of an object. */
export function normalizeId(value: unknown): string {
  // Ids are text only: a numeric id such as 5 gives the empty string, which callers treat as no
  // id.
  const id = isRecord(value) ? value.id : value;
  return typeof id === "string" ? id : "";
}

/**
 * A bare id is accepted too and gives an organisation with that id and otherwise empty members.
 */
export function toOrganization(value: unknown): CloudOrganization {
  const { type, name, description, config, inputsValidationConfig } = asRecord(value);
  return {
    id: normalizeId(value),
    type: safeString(type),
    name: safeString(name),
    description: safeString(description),
    config: asRecord(config),
    inputsValidationConfig: toInputsValidationConfig(inputsValidationConfig),
  };
}

/** Null when the organisation restricts nothing. */
function toInputsValidationConfig(value: unknown): CloudOrganization["inputsValidationConfig"] {
  const rules = asRecord(value);
  // Builds the three member names from their common prefix and keeps only those with text, so an
  // empty rule is absent from the result rather than present and blank.
  const texts = ["JavaRegex", "JSRegex", "MessageKey"]
    .map((suffix) => `submissionNameValidation${suffix}`)
    .map((key) => [key, safeString(rules[key])])
    .filter(([, text]) => text);
  // Only an explicit `false` forbids descriptions; a missing or mistyped member allows them.
  const submissionDescriptionAllowed = rules.submissionDescriptionAllowed !== false;
  if (texts.length === 0 && submissionDescriptionAllowed) return null;
  return { ...Object.fromEntries(texts), submissionDescriptionAllowed };
}

/**
 * Unlike `toNumberedPatient`, this takes only a real number: the text `"12"` gives 0, which stands
 * for no number.
 */
export function toPatient(value: unknown): CloudPatient {
  const { number } = asRecord(value);
  return { id: normalizeId(value), number: typeof number === "number" ? number : 0 };
}

/** The response to creating a numbered patient: a record, a bare number or a bare id. */
export function toNumberedPatient(value: unknown): CloudPatient {
  // Cuts fractions and raises negatives to 0, so 12.7 becomes 12 and -3 becomes 0. A bare id that
  // is not numeric also ends up as 0.
  const number = Math.max(0, Math.trunc(numberOrNull(isRecord(value) ? value.number : value) ?? 0));
  // A real id wins. Without one, a positive number makes a substitute: a bare 12 gives `!12`. With
  // neither, the id stays empty.
  return { id: normalizeId(value) || (number > 0 ? `!${number}` : ""), number };
}

/** `granted` lists the user's permission names for the project, which add to the project's own flags. */
export function toProject(value: unknown, granted: unknown[] = []): Required<CloudProject> {
  const { name, description, type, permissions } = asRecord(value);
  const own = asRecord(permissions);
  // `ADMIN` or `UPDATE` is enough for either permission, so `["UPDATE"]` allows both submissions
  // and folders, while `["CREATE_FOLDERS"]` allows only folders.
  const has = (permission: string) =>
    [PROJECT_ACL_ADMIN, PROJECT_ACL_UPDATE, permission].some((name) => granted.includes(name));
  return {
    id: normalizeId(value),
    name: safeString(name),
    description: safeString(description),
    type: safeString(type),
    permissions: {
      createSubmissions: own.createSubmissions === true || has(PROJECT_ACL_CREATE_SUBMISSIONS),
      createFolders: own.createFolders === true || has(PROJECT_ACL_CREATE_FOLDERS),
    },
  };
}

/**
 * Calls itself for the children and ends where they are missing or empty. A node keeps its place
 * even if its folder and project are both null, so its children are not lost. Projects here get
 * their permissions from their own flags alone, since no granted names are passed.
 */
export function toFolderTree(value: unknown): CloudFolderNode[] {
  return asList(value)
    .map(asRecord)
    .map(({ folder, project, children }) => ({
      folder: isRecord(folder)
        ? {
            id: normalizeId(folder),
            projectId: normalizeId(folder.projectId),
            parentFolderId: normalizeId(folder.parentFolderId),
            name: safeString(folder.name),
            description: safeString(folder.description),
          }
        : null,
      project: isRecord(project) ? toProject(project) : null,
      children: toFolderTree(children),
    }));
}

/**
 * `requestedId` fills in when the response has no usable id, so the result can still be matched to
 * the request. Images without an id are dropped: `toImage` gives null, and the empty array in its
 * place disappears in `flatMap`.
 */
export function toSubmission(value: unknown, requestedId: string): SubmissionDetails {
  const submission = asRecord(value);
  return {
    id: normalizeId(submission) || requestedId,
    name: textOrNull(submission.name),
    description: textOrNull(submission.description),
    type: textOrNull(submission.type),
    patientId: textOrNull(submission.patientId),
    projectId: textOrNull(submission.projectId),
    folderId: textOrNull(submission.folderId),
    images: asList(submission.images).flatMap((image) => toImage(image) ?? []),
  };
}

/** Null for a record without an id. */
export function toImage(value: unknown): SubmissionImage | null {
  const image = asRecord(value);
  // `||` also skips an empty `imageId`, so `{ imageId: "", id: "x" }` gives `x`. Either member may
  // be a bare id or an object with one.
  const imageId = normalizeId(image.imageId || image.id);
  if (!imageId) return null;
  // Several members are read under more than one name, and the first with text wins. For the
  // address that order is `url`, `imageUrl`, `imageURL`.
  return {
    imageId,
    imageType: textOrNull(image.imageType),
    quadrant: textOrNull(image.quadrant),
    imageFileName: textOrNull(image.imageFileName) ?? textOrNull(image.fileName),
    imageMimeType: textOrNull(image.imageMimeType) ?? textOrNull(image.mimeType),
    url: textOrNull(image.url) ?? textOrNull(image.imageUrl) ?? textOrNull(image.imageURL),
    imageWidth: numberOrNull(image.imageWidth),
    imageHeight: numberOrNull(image.imageHeight),
    augments: numberOrNull(image.augments),
    sourceName: textOrNull(asRecord(image.measurementReference).sourceName),
  };
}
