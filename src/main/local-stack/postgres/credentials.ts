import { randomBytes } from "node:crypto";
import { APP_DEFAULT_DATABASE, APP_DEFAULT_USER, LOCAL_HOST } from "../../../shared/constants.ts";

export interface PostgresCredentials {
  user: string;
  database: string;
  /** New at every start of the program, and never stored. */
  password: string;
}

/** None of the three values can contain a quote, so they are safe inside SQL quotes. */
export function createCredentials(user: string, database: string): PostgresCredentials {
  return {
    user: sanitizeDatabaseIdentifier(user, APP_DEFAULT_USER),
    database: sanitizeDatabaseIdentifier(database, APP_DEFAULT_DATABASE),
    password: randomBytes(24).toString("base64url"),
  };
}

function sanitizeDatabaseIdentifier(input: string, fallback: string): string {
  return /^[a-zA-Z_]\w*$/.test(input.trim()) ? input.trim() : fallback;
}

export function databaseJdbcUrl({ user, database, password }: PostgresCredentials, port: number): string {
  return `jdbc:postgresql://${LOCAL_HOST}:${port}/${database}?${new URLSearchParams({ user, password })}`;
}
