/*
 * Produces a submission as a Word document. The route checks read access, gathers the summary and
 * image list, and hands them to renderReport with the language, a date format and a function that
 * signs a link for an image.
 */
import { Type } from "typebox";
import type { Database } from "../database.ts";
import { invalidInput } from "../errors.ts";
import { DOWNLOAD_PATH, type DownloadLinks } from "../images/download-links.ts";
import type { ImageStore } from "../images/image-store.ts";
import { renderReport } from "../report/report.ts";
import { type Language, toLanguage } from "../terms.ts";
import type { Routes } from "./common.ts";
import { requireSubmission, SubmissionParams } from "./submissions.ts";

const DOCX_MIME = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

const Query = Type.Object({
  language: Type.String({ default: "en" }),
  timeZone: Type.Optional(Type.String()),
});

/**
 * Intl throws a RangeError for a time zone that it doesn't know, which becomes an input error
 * here. Without a time zone, the server's own applies.
 */
function dateFormatOf(language: Language, timeZone: string | undefined): Intl.DateTimeFormat {
  try {
    return new Intl.DateTimeFormat(language, { dateStyle: "long", timeStyle: "short", timeZone });
  } catch {
    throw invalidInput("Unknown time zone");
  }
}

export const reportRoutes: Routes<{
  db: Database;
  images: ImageStore;
  links: DownloadLinks;
  rendererUrl: string | undefined;
}> = async (app, { db, images, links, rendererUrl }) => {
  app.get(
    "/submissions/:submissionId/report",
    { schema: { params: SubmissionParams, querystring: Query } },
    async ({ access, params: { submissionId }, query }, reply) => {
      const summary = await requireSubmission(db, access, submissionId, "read");
      // A tag such as "de-AT" is reduced to "de", and an unsupported one to "en", so the terms and
      // the date format use the same language.
      const language = toLanguage(query.language);
      // The arguments are evaluated first, so a bad time zone fails before rendering starts.
      const document = await renderReport(rendererUrl, {
        submission: { ...summary, images: await images.list(submissionId) },
        language,
        dateFormat: dateFormatOf(language, query.timeZone),
        // The renderer loads loopback URLs only, whatever the public address of the links is.
        urlOf: ({ imageId }) => links.sign({ submissionId, imageId }, app.listeningOrigin + DOWNLOAD_PATH),
      });
      return reply.type(DOCX_MIME).send(document);
    },
  );
};
