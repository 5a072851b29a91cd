// Who may do what. Routes reach projects and submissions only through the conditions defined here.
import type { User } from "../contract.ts";
import { type Database, type Sql, sql } from "../database.ts";
import { forbidden } from "../errors.ts";

/** The signed-in user in the workspace that a request names. */
export interface Access {
  user: User;
  workspaceId: string;
  roles: string[];
}

const ADMIN_ROLES = ["ADMIN", "ORGANIZATION_ADMIN"];

/** Administrators hold every role. */
export const hasRole = ({ roles }: Access, ...wanted: string[]) =>
  [...ADMIN_ROLES, ...wanted].some((role) => roles.includes(role));

/** Without an organisation id the workspace is the user's private one, which the user administers. */
export async function resolveAccess(db: Database, user: User, organizationId?: string): Promise<Access> {
  if (!organizationId) {
    const own = await db.first<{ id: string }>(sql`SELECT id FROM workspaces WHERE owner_id = ${user.id}`);
    return { user, workspaceId: own!.id, roles: ["ORGANIZATION_ADMIN"] };
  }
  const member = await db.first<{ roles: string[]; disabled: boolean; organizationDisabled: boolean }>(sql`
    SELECT m.roles, m.disabled, w.disabled AS "organizationDisabled"
    FROM memberships m JOIN workspaces w ON w.id = m.workspace_id
    WHERE m.user_id = ${user.id} AND w.id = ${organizationId}`);
  if (!member) throw forbidden("The user is not in this organization", "USER_NOT_IN_ORGANIZATION");
  if (member.organizationDisabled) throw forbidden("The organization is disabled", "ORGANIZATION_DISABLED");
  if (member.disabled)
    throw forbidden("The user is disabled in this organization", "USER_DISABLED_IN_ORGANIZATION");
  return { user, workspaceId: organizationId, roles: member.roles };
}

/** An SQL expression for the user's permissions in a project: a text array, or NULL for a non-member. */
export function projectPermissions(access: Access, projectId: Sql): Sql {
  return hasRole(access, "PROJECT_MANAGER")
    ? sql`(CASE WHEN ${projectId} IS NOT NULL THEN ARRAY['ADMIN'] END)`
    : sql`(SELECT permissions FROM project_members WHERE project_id = ${projectId} AND user_id = ${access.user.id})`;
}

/** The condition under which the user sees submission `s`: as its author, in its project, or as administrator. */
export const canReadSubmission = (access: Access) => sql`(
  s.workspace_id = ${access.workspaceId} AND (
    ${hasRole(access)} OR s.created_by = ${access.user.id}
    OR ${projectPermissions(access, sql`s.project_id`)} IS NOT NULL))`;

/** The condition under which the user may change the images of a readable submission `s`. */
export const canEditSubmission = (access: Access) => sql`(
  ${hasRole(access)} OR s.created_by = ${access.user.id}
  OR coalesce(${projectPermissions(access, sql`s.project_id`)} && ARRAY['ADMIN', 'UPDATE'], false))`;
