import { randomBytes } from "node:crypto";
import { APP_DEFAULT_DATABASE, APP_DEFAULT_USER, LOCAL_HOST } from "../../../shared/constants.ts";

export interface PostgresCredentials {
  /** Owns the database, and is the role that the API and the backup tools log in with. */
  user: string;
  database: string;
  /** New at every start of the program, and never stored. */
  password: string;
  /** Of the role that loads an archive. */
  restorePassword: string;
}

/** None of the values can contain a quote, so they are safe inside SQL quotes. */
export function createCredentials(configuredUser: string, database: string): PostgresCredentials {
  const createPassword = () => randomBytes(24).toString("base64url");
  return {
    user: sanitizeDatabaseIdentifier(configuredUser, APP_DEFAULT_USER),
    database: sanitizeDatabaseIdentifier(database, APP_DEFAULT_DATABASE),
    password: createPassword(),
    restorePassword: createPassword(),
  };
}

function sanitizeDatabaseIdentifier(input: string, fallback: string): string {
  return /^[a-zA-Z_]\w*$/.test(input.trim()) ? input.trim() : fallback;
}

export function databaseJdbcUrl({ user, database, password }: PostgresCredentials, port: number): string {
  return `jdbc:postgresql://${LOCAL_HOST}:${port}/${database}?${new URLSearchParams({ user, password })}`;
}
