// A backup archive is SQL from outside, so the program's data belongs to a role without superuser rights: PostgreSQL
// then refuses whatever could run a command. The superuser has no password and works in single-user mode only, where
// it opens none of the owner's databases: SQL in there could wait for it.
import type { PostgresCredentials } from "./credentials.ts";

/** PostgreSQL numbers the objects that initdb creates below this. */
const FIRST_USER_OBJECT = 16384;
const BELONGS_TO_SUPERUSER = `pg_get_userbyid(datdba) = CURRENT_USER AND oid >= ${FIRST_USER_OBJECT}`;
/** The connection limit of a database that can only be deleted. */
const DELETION_INTERRUPTED = -2;

/** Sets the owner's password, and lists the databases that still belong to the superuser. */
export const prepareOwner = ({ user, password }: PostgresCredentials): string =>
  script(
    `DO $$ DECLARE invalid text; BEGIN
       IF to_regrole('"${user}"') IS NULL THEN CREATE ROLE "${user}" LOGIN CREATEDB; END IF;
       FOR invalid IN SELECT datname FROM pg_database
         WHERE ${BELONGS_TO_SUPERUSER} AND datconnlimit = ${DELETION_INTERRUPTED}
       LOOP EXECUTE format('ALTER DATABASE %I OWNER TO "${user}"', invalid); END LOOP;
     END $$`,
    `ALTER ROLE "${user}" PASSWORD '${password}'`,
    "ALTER ROLE CURRENT_USER PASSWORD NULL",
    `SELECT datname FROM pg_database WHERE ${BELONGS_TO_SUPERUSER}`,
  );

/**
 * Hands over a database that an earlier version created, completely or not at all. The API then creates a new key to
 * sign sessions with, because the backups of that version contain the old one.
 */
export const takeOverDatabase = (database: string, { user }: PostgresCredentials): string =>
  script(
    `DO $$ DECLARE object text; BEGIN
       FOR object IN
         SELECT format('TABLE %s', oid::regclass) FROM pg_class
           WHERE oid >= ${FIRST_USER_OBJECT} AND relkind IN ('r', 'p', 'v', 'm')
         UNION ALL SELECT format('TYPE %s', oid::regtype) FROM pg_type
           WHERE oid >= ${FIRST_USER_OBJECT} AND typtype IN ('d', 'e')
         UNION ALL SELECT format('ROUTINE %s', oid::regprocedure) FROM pg_proc
           WHERE oid >= ${FIRST_USER_OBJECT}
       LOOP EXECUTE format('ALTER %s OWNER TO "${user}"', object); END LOOP;
       IF to_regclass('session_key') IS NOT NULL THEN DELETE FROM session_key; END IF;
       ALTER DATABASE "${database}" OWNER TO "${user}";
     END $$`,
  );

/** In single-user mode a line break ends the statement. */
const script = (...statements: string[]) =>
  statements.map((statement) => `${statement.replace(/\s+/g, " ")}\n`).join("");
