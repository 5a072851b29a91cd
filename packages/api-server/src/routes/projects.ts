/*
 * Serves the projects that a user may read and the folders inside them, and creates both. Reads go
 * through readableProjects, which computes the user's granted permissions in SQL and drops
 * projects without any. Folder routes call requireProject first and then use the id of the project
 * it returned.
 */
import { Type } from "typebox";
import { type Access, hasRole, projectPermissions } from "../auth/access.ts";
import type { Folder, FolderNode, Project } from "../contract.ts";
import { type Database, sql } from "../database.ts";
import { forbidden, notFound } from "../errors.ts";
import { Code, Description, Id, Name, OptionalId, type Routes } from "./common.ts";

/**
 * A project as the query returns it, with the raw permission names in place of the two flags that
 * clients get.
 */
type ProjectRow = Omit<Project, "permissions"> & { granted: string[] };

/**
 * A null grant means that the project is not readable, so the filter on it is the access check. A
 * caller's condition can only narrow the result further.
 */
function readableProjects(db: Database, access: Access, condition = sql`true`): Promise<ProjectRow[]> {
  return db.all(sql`
    SELECT id, name, description, type, granted
    FROM projects p, LATERAL (SELECT ${projectPermissions(access, sql`p.id`)} AS granted) g
    WHERE workspace_id = ${access.workspaceId} AND granted IS NOT NULL AND ${condition} ORDER BY name`);
}

function toProject({ granted, ...project }: ProjectRow): Project {
  // ADMIN and UPDATE each imply both flags. With ["UPDATE"] both are true; with ["CREATE_FOLDERS"]
  // only createFolders is.
  const may = (permission: string) => ["ADMIN", "UPDATE", permission].some((name) => granted.includes(name));
  return {
    ...project,
    permissions: { createSubmissions: may("CREATE_SUBMISSIONS"), createFolders: may("CREATE_FOLDERS") },
  };
}

/**
 * A project that doesn't exist and one that the user can't read give the same error, so the answer
 * does not disclose which ids are in use.
 */
export async function requireProject(db: Database, access: Access, id: string): Promise<Project> {
  const [row] = await readableProjects(db, access, sql`id = ${id}`);
  if (!row) throw notFound("Project");
  return toProject(row);
}

function toTree(folders: Folder[]): FolderNode[] {
  const roots: FolderNode[] = [];
  // All nodes must exist before they are linked, because a child can come before its parent in the
  // list, which is sorted by name.
  const nodes = new Map<string | null, FolderNode>(
    folders.map((folder) => [folder.id, { folder, children: [] }]),
  );
  // A null parent is not a key of the map, so such a folder becomes a root. For A (no parent) and
  // B (parent A), the result is [A] with B among its children. Siblings keep the order of the
  // input.
  for (const node of nodes.values()) (nodes.get(node.folder.parentFolderId)?.children ?? roots).push(node);
  return roots;
}

export const projectRoutes: Routes<{ db: Database }> = async (app, { db }) => {
  app.get("/projects/my-projects", async ({ access }) => (await readableProjects(db, access)).map(toProject));

  app.get("/projects/my-projects/permissions", async ({ access }) =>
    Object.fromEntries((await readableProjects(db, access)).map(({ id, granted }) => [id, granted])),
  );

  app.post(
    "/projects",
    { schema: { body: Type.Object({ name: Name, description: Description, type: Code }) } },
    async ({ access, body }) => {
      if (!hasRole(access, "PROJECT_MANAGER", "PROJECT_CREATOR"))
        throw forbidden("The user may not create projects");
      // A single statement stores the project and its creator's ADMIN membership, so neither can
      // exist without the other if one insert fails. The membership values are matched to the
      // table's columns by position.
      return db.first(sql`
        WITH project AS (
          INSERT INTO projects (workspace_id, name, description, type)
          VALUES (${access.workspaceId}, ${body.name}, ${body.description ?? ""}, ${body.type}) RETURNING id)
        INSERT INTO project_members SELECT id, ${access.user.id}, ARRAY['ADMIN'] FROM project
        RETURNING project_id AS id`);
    },
  );

  app.get(
    "/folders/project/:projectId/tree",
    { schema: { params: Type.Object({ projectId: Id }) } },
    async ({ access, params }) => {
      const project = await requireProject(db, access, params.projectId);
      return toTree(
        await db.all<Folder>(sql`
          SELECT id, project_id AS "projectId", parent_folder_id AS "parentFolderId", name, description
          FROM folders WHERE project_id = ${project.id} ORDER BY lower(name)`),
      );
    },
  );

  app.post(
    "/folders",
    {
      schema: {
        body: Type.Object({
          projectId: Id,
          parentFolderId: OptionalId,
          name: Name,
          description: Description,
        }),
      },
    },
    async ({ access, body }) => {
      const project = await requireProject(db, access, body.projectId);
      // An unreadable project has already failed as not found; this refuses users who can read it
      // but lack the permission.
      if (!project.permissions.createFolders)
        throw forbidden("The user may not create folders in this project");
      return db.first(sql`
        INSERT INTO folders (project_id, parent_folder_id, name, description)
        VALUES (${project.id}, ${body.parentFolderId}, ${body.name}, ${body.description ?? ""}) RETURNING id`);
    },
  );
};
