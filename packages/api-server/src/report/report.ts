/*
 * Turns a submission into a DOCX file. renderReport sends the layout from buildTemplate and the
 * values from templateData to the renderer in one JSON request; photos travel as links, not as
 * bytes. The keys of the data must match the tags in the template, since nothing here compares
 * them. A missing renderer address gives a 503, a failed request or an error status a 502.
 */
import type { Submission, SubmissionImage } from "../contract.ts";
import { ApiError } from "../errors.ts";
import {
  comparePositions,
  describePatient,
  describePosition,
  describeScale,
  type Language,
  TERMS,
} from "../terms.ts";
import { buildTemplate, PHOTO_BOX } from "./template.ts";

const RENDER_TIMEOUT_MS = 120_000;

export interface ReportRequest {
  submission: Submission;
  language: Language;
  dateFormat: Intl.DateTimeFormat;
  /** A URL from which the renderer can download the image. */
  urlOf(image: SubmissionImage): Promise<string>;
}

async function templateData({ submission, language, dateFormat, urlOf }: ReportRequest) {
  const terms = TERMS[language];
  const patient = describePatient(submission.patientId);
  const date = dateFormat.format(new Date(submission.createdAt));
  // Facts with a null or empty value drop out together with their label. The photo count is a
  // string, so "0" stays.
  const facts = [
    { label: terms.patient, value: patient },
    { label: terms.date, value: date },
    { label: terms.project, value: submission.projectName },
    { label: terms.folder, value: submission.folderName },
    { label: terms.author, value: submission.author },
    { label: terms.photos, value: String(submission.images.length) },
    { label: terms.description, value: submission.description },
  ].filter(({ value }) => value);

  async function cell(side: "left" | "right", image: SubmissionImage | undefined) {
    // With an odd number of photos, the last row has no keys for its right side.
    if (!image) return {};
    const position = describePosition(image, language);
    return {
      [`${side}Photo`]: { _type: "image", uri: await urlOf(image), altText: position, ...PHOTO_BOX },
      [`${side}Position`]: position,
      [`${side}Scale`]: describeScale(image, language),
    };
  }

  // Sorts a copy, so the caller's submission keeps its order.
  const images = submission.images.toSorted(comparePositions);
  const rows = [];
  // Five photos give three rows: 0 with 1, 2 with 3, and 4 alone, because index 5 is undefined.
  for (let index = 0; index < images.length; index += 2)
    rows.push({ ...(await cell("left", images[index])), ...(await cell("right", images[index + 1])) });
  // A printed page that gets separated from the others still names its patient.
  const pageHeader = [patient, submission.name, date].filter(Boolean).join(" · ");
  return { title: terms.capillaroscopy, name: submission.name, facts, pageHeader, rows };
}

/** Has the DOCX renderer service fill the template with the submission and its photos. */
export async function renderReport(rendererUrl: string | undefined, request: ReportRequest): Promise<Buffer> {
  if (!rendererUrl) throw new ApiError(503, "No DOCX renderer is configured");
  const template = (await buildTemplate()).toString("base64");
  const response = await fetch(`${rendererUrl}/render`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ template, data: await templateData(request) }),
    signal: AbortSignal.timeout(RENDER_TIMEOUT_MS),
  }).catch((error: Error) => {
    // Reached when the time limit passes before a response, too. Errors from templateData are not
    // converted here, because it is awaited before fetch is called.
    throw new ApiError(502, `The DOCX renderer did not respond: ${error.message}`);
  });
  if (!response.ok) throw new ApiError(502, `The DOCX renderer failed: ${await response.text()}`);
  return Buffer.from(await response.arrayBuffer());
}
