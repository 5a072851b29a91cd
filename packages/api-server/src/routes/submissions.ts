/*
 * Lists, filters, creates and returns submissions, and provides the access check that the image
 * and report routes use. The SQL is put together from fragments: summaryColumns selects from the
 * aliases that fromReadable joins, so the two must change together. Because fromReadable holds the
 * read condition, the list and the single lookup apply the same access rule.
 */
import { Type } from "typebox";
import { type Access, canEditSubmission, canReadSubmission } from "../auth/access.ts";
import type { Submission, SubmissionPage, SubmissionSummary } from "../contract.ts";
import { type Database, type Sql, sql } from "../database.ts";
import { forbidden, invalidInput, notFound } from "../errors.ts";
import type { ImageStore } from "../images/image-store.ts";
import { Code, Description, Id, Name, OptionalId, type Routes } from "./common.ts";
import { requireProject } from "./projects.ts";

export const SubmissionParams = Type.Object({ submissionId: Id });

const Filter = Type.Object({
  search: Type.Optional(Type.String({ maxLength: 200 })),
  patientId: Type.Optional(Id),
  projectId: Type.Optional(Id),
  folderId: Type.Optional(Id),
  offset: Type.Integer({ minimum: 0, maximum: 1e9, default: 0 }),
  limit: Type.Integer({ minimum: 1, maximum: 200, default: 50 }),
});

const NewSubmission = Type.Object({
  name: Name,
  type: Code,
  description: Description,
  patientId: OptionalId,
  projectId: OptionalId,
  folderId: OptionalId,
});

/**
 * Relies on the aliases s, p, f and u. Whether the user may edit is computed in the same query,
 * which lets requireSubmission decide without another one.
 */
const summaryColumns = (access: Access) => sql`
  s.id, s.name, s.description, s.type, s.patient_id AS "patientId",
  s.project_id AS "projectId", p.name AS "projectName", s.folder_id AS "folderId", f.name AS "folderName",
  u.name AS author, to_json(s.created_at) AS "createdAt", ${canEditSubmission(access)} AS editable,
  (SELECT count(*)::integer FROM images WHERE submission_id = s.id) AS "imageCount"`;

/**
 * The left joins keep submissions that have no project or folder; their names are then null.
 */
const fromReadable = (access: Access, condition: Sql) => sql`
  FROM submissions s JOIN users u ON u.id = s.created_by
    LEFT JOIN projects p ON p.id = s.project_id LEFT JOIN folders f ON f.id = s.folder_id
  WHERE ${canReadSubmission(access)} AND ${condition}`;

/** Every word of the search must occur in the patient, name, project or folder. Folders include subfolders. */
function matching({ search = "", patientId, projectId, folderId }: Type.Static<typeof Filter>): Sql {
  // Words may match in different fields, so "anna 12" finds patient "!12" with "Anna" in the name.
  // The id is searched in both its stored form "!12" and its displayed form "#12". strpos takes
  // "%" and "_" literally, unlike LIKE, and concat_ws skips nulls. A blank search adds no
  // condition.
  const conditions = (search.match(/\S+/g) ?? []).map(
    (word) =>
      sql`strpos(lower(concat_ws(' ', s.patient_id, translate(s.patient_id, '!', '#'), s.name, p.name, f.name)), lower(${word})) > 0`,
  );
  if (patientId) conditions.push(sql`s.patient_id = ${patientId}`);
  if (projectId) conditions.push(sql`s.project_id = ${projectId}`);
  // Starts at the given folder and adds children level by level. UNION drops rows already found,
  // so the recursion ends even if folders formed a loop.
  if (folderId)
    conditions.push(sql`s.folder_id IN (
      WITH RECURSIVE tree AS (
        SELECT id FROM folders WHERE id = ${folderId}
        UNION SELECT child.id FROM folders child JOIN tree ON child.parent_folder_id = tree.id)
      SELECT id FROM tree)`);
  // Starting from true keeps the SQL valid when there are no filters.
  return conditions.reduce((all, condition) => sql`${all} AND ${condition}`, sql`true`);
}

/**
 * Returns the summary so that callers need no second query. A submission that the user can't read
 * is reported as not found; the forbidden error appears only for one that is readable but not
 * editable.
 */
export async function requireSubmission(
  db: Database,
  access: Access,
  id: string,
  right: "read" | "edit",
): Promise<SubmissionSummary> {
  const submission = await db.first<SubmissionSummary>(
    sql`SELECT ${summaryColumns(access)} ${fromReadable(access, sql`s.id = ${id}`)}`,
  );
  if (!submission) throw notFound("Submission");
  if (right === "edit" && !submission.editable) throw forbidden("The user may not change this submission");
  return submission;
}

export const submissionRoutes: Routes<{ db: Database; images: ImageStore }> = async (app, { db, images }) => {
  app.get(
    "/submissions",
    { schema: { querystring: Filter } },
    async ({ access, query }): Promise<SubmissionPage> => {
      // Shared by both queries, so the total counts the same selection that the page is cut from.
      // The page also sorts by id, because rows with equal creation times could otherwise repeat
      // or go missing between pages.
      const from = fromReadable(access, matching(query));
      const [count, submissions] = await Promise.all([
        db.first<{ total: number }>(sql`SELECT count(*)::integer AS total ${from}`),
        db.all<SubmissionSummary>(sql`
          SELECT ${summaryColumns(access)} ${from}
          ORDER BY s.created_at DESC, s.id OFFSET ${query.offset} LIMIT ${query.limit}`),
      ]);
      // An aggregate without GROUP BY returns one row even when nothing matches, hence the
      // assertion.
      return { total: count!.total, submissions };
    },
  );

  app.post("/submissions", { schema: { body: NewSubmission } }, async ({ access, body }) => {
    // Checks the project before the insert, as a foreign key can't tell whether this user may add
    // to it. Workspace and author come from the session, not from the body.
    if (body.projectId) {
      const project = await requireProject(db, access, body.projectId);
      if (!project.permissions.createSubmissions)
        throw forbidden("The user may not create submissions in this project");
    } else if (body.folderId) throw invalidInput("A folder requires its project");
    // The foreign keys reject a patient of another workspace and a folder of another project.
    return db.first(sql`
      INSERT INTO submissions (workspace_id, patient_id, project_id, folder_id, name, description, type, created_by)
      VALUES (${access.workspaceId}, ${body.patientId}, ${body.projectId}, ${body.folderId}, ${body.name},
        ${body.description ?? ""}, ${body.type}, ${access.user.id})
      RETURNING id`);
  });

  app.get(
    "/submissions/:submissionId",
    { schema: { params: SubmissionParams } },
    async ({ access, params }): Promise<Submission> => {
      const submission = await requireSubmission(db, access, params.submissionId, "read");
      return { ...submission, images: await images.list(submission.id) };
    },
  );
};
