import type { Organization } from "../contract.ts";
import { type Database, sql } from "../database.ts";
import type { Routes } from "./common.ts";

export const accountRoutes: Routes<{ db: Database }> = async (app, { db }) => {
  // Also the health URL: the launcher takes a 401, or a 200 with this status, as "ready".
  app.get("/auth/session", async ({ access }) => ({ status: "OK", user: access.user }));

  app.get("/organizations/my-organizations", ({ access }) =>
    db.all<Organization>(sql`
      SELECT w.id, 'ORGANIZATION' AS type, w.name, w.description, w.config,
        w.inputs_validation_config AS "inputsValidationConfig"
      FROM memberships m JOIN workspaces w ON w.id = m.workspace_id
      WHERE m.user_id = ${access.user.id} AND NOT m.disabled AND NOT w.disabled ORDER BY w.name`),
  );

  // There are no server-wide roles, so both paths list the roles in the workspace.
  for (const path of ["/users/self/roles", "/admin/users/self/roles"])
    app.get(path, async ({ access }) => access.roles);
};
