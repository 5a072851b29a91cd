/*
 * Lists the patients of the current workspace and creates them with either an automatic or a
 * chosen id. POST and PUT share createPatient: a null id asks for an automatic one, and PUT
 * normalizes and checks its id first.
 */
import { Type } from "typebox";
import { type Access, hasRole } from "../auth/access.ts";
import type { Patient } from "../contract.ts";
import { type Database, sql } from "../database.ts";
import { ApiError, forbidden } from "../errors.ts";
import type { Routes } from "./common.ts";

const MAX_ID_LENGTH = 15;
const CUSTOM_ID = /^[A-Z0-9\-_+()[\],;.:$!=/\\]+$/;
/** Reserved, so that a custom id can never merge with a patient who is numbered later. */
const AUTOMATIC_ID = /^!\d+$/;

function requireCreator(access: Access): void {
  if (!hasRole(access, "PATIENTS_MANAGER", "PATIENTS_CREATOR"))
    throw forbidden("The user may not create patients", "NO_PERMISSIONS_TO_CREATE_NEW_PATIENT");
}

/** Every patient gets the workspace's next number; an existing patient is returned unchanged. */
function createPatient(db: Database, workspaceId: string, customId: string | null) {
  // The UPDATE locks the workspace row, so concurrent calls get different numbers. If the last
  // number is 11, a null id yields "!12" with number 12. On a conflict the number stays as it was,
  // but the update is still needed, because DO NOTHING would return no row. The counter has
  // advanced by then, so numbers can have gaps.
  return db.first<Patient>(sql`
    WITH next AS (
      UPDATE workspaces SET last_patient_number = last_patient_number + 1 WHERE id = ${workspaceId}
      RETURNING id, last_patient_number AS number)
    INSERT INTO patients (workspace_id, id, number)
    SELECT id, coalesce(${customId}::text, '!' || number), number FROM next
    ON CONFLICT (workspace_id, id) DO UPDATE SET number = patients.number
    RETURNING id, number`);
}

export const patientRoutes: Routes<{ db: Database }> = async (app, { db }) => {
  app.get("/patients", ({ access }) =>
    db.all<Patient>(
      sql`SELECT id, number FROM patients WHERE workspace_id = ${access.workspaceId} ORDER BY id`,
    ),
  );

  app.post("/patients", async ({ access }) => {
    requireCreator(access);
    return createPatient(db, access.workspaceId, null);
  });

  app.put(
    "/patients/:id",
    { schema: { params: Type.Object({ id: Type.String() }) } },
    async ({ access, params }) => {
      requireCreator(access);
      // Makes "ab-1" and "AB-1" the same patient. Length is checked afterwards, since upper case
      // can be longer: "ß" becomes "SS".
      const id = params.id.toUpperCase();
      if (id.length > MAX_ID_LENGTH)
        throw new ApiError(400, "The patient id is too long", "PATIENT_ID_TOO_LONG");
      // "!" is an allowed character, so "!12" passes the first test and is refused by the second,
      // while "!12A" is accepted.
      if (!CUSTOM_ID.test(id) || AUTOMATIC_ID.test(id))
        throw new ApiError(400, "The patient id is invalid", "INVALID_PATIENT_ID");
      return createPatient(db, access.workspaceId, id);
    },
  );
};
