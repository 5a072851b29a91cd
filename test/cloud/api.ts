// The built API server on a private PostgreSQL cluster, started through its launcher as local mode starts it.
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import pg from "pg";
import type { Config } from "../../packages/api-server/src/config.ts";
import { root } from "../../scripts/prepare.mjs";
import { startPostgres } from "./postgres.ts";
import { reservePort } from "./servers.ts";

export interface ApiOptions {
  /** The URL under which clients reach the API, ending in "/". Download links begin with it. */
  publicUrl?: string;
  docxRendererUrl?: string;
}

export interface OrganizationSeed {
  id?: string;
  name: string;
  /** Roles by the identity provider's subject. */
  members: Record<string, string[]>;
  config?: object;
  inputsValidationConfig?: object;
}

/** What a request for the first user of a local API needs. */
export const SETUP_HEADERS = { "x-vistrel-setup-secret": randomBytes(32).toString("hex") };

export type TestApi = Awaited<ReturnType<typeof startApi>>;

/** The API as a cloud, which accepts the ID tokens of the given provider. */
export function startCloudApi(options: ApiOptions & NonNullable<Config["identityProvider"]>) {
  const { issuer, audience, jwksUri } = options;
  return startApi(options, { issuer, audience, jwksUri });
}

/** The API in local mode, without any user. */
export const startLocalApi = (options: ApiOptions = {}) => startApi(options);

async function launch(config: Config): Promise<ChildProcessWithoutNullStreams> {
  const server = spawn(join(root, "dist/api-server/vistrel-api"), { env: {} });
  server.stdin.on("error", () => {}).write(`${JSON.stringify(config)}\n`);
  await new Promise<void>((resolve, reject) => {
    let output = "";
    for (const stream of [server.stdout, server.stderr])
      stream.on("data", (chunk) => {
        output += chunk;
        if (/"level":50/.test(String(chunk))) console.error(`API server: ${chunk}`);
        if (output.includes("Server listening")) resolve();
      });
    server.once("error", reject).once("close", () => reject(new Error(`The API did not start:\n${output}`)));
  });
  return server;
}

async function startApi(options: ApiOptions, identityProvider?: Config["identityProvider"]) {
  const postgres = await startPostgres();
  const { user, password } = postgres;
  const databaseUrl = `postgresql://127.0.0.1:${postgres.port}/postgres?user=${user}&password=${password}`;
  const pool = new pg.Pool({ connectionString: databaseUrl }).on("error", () => {});
  const filesDir = await mkdtemp(join(tmpdir(), "vistrel-files-"));
  const port = await reservePort();
  const url = `http://127.0.0.1:${port}/`;
  const config: Config = {
    port,
    bindAddress: "127.0.0.1",
    databaseJdbcUrl: `jdbc:${databaseUrl}`,
    filesPath: filesDir,
    docxTemplateRenderingServiceURI: options.docxRendererUrl,
    objectStorageConfig: {
      otherFilesPresignedDownloadBaseURI: `${options.publicUrl ?? url}download/file/presigned`,
      otherFilesPresignedDownloadBaseURISecret: randomBytes(64).toString("hex"),
    },
    localMode: !identityProvider,
    setupSecret: SETUP_HEADERS["x-vistrel-setup-secret"],
    identityProvider,
  };

  let server: ChildProcessWithoutNullStreams | undefined;
  /** Resolves to the exit code of the server, or to null when it was killed or is not running. */
  async function end(signal: (running: ChildProcessWithoutNullStreams) => void): Promise<number | null> {
    if (!server || server.exitCode !== null || server.signalCode !== null) return null;
    const exited = once(server, "exit");
    signal(server);
    return (await exited)[0];
  }
  const sql = async <Row extends object = Record<string, unknown>>(text: string, values: unknown[] = []) =>
    (await pool.query<Row>(text, values)).rows;

  const api = {
    /** The API's own loopback URL, ending in "/". */
    url,
    port,
    filesDir,
    sql,

    /** Returns the organisation's id. Its members need not have signed in yet. */
    async seedOrganization(seed: OrganizationSeed): Promise<string> {
      const id = seed.id ?? crypto.randomUUID();
      await sql(
        "INSERT INTO workspaces (id, name, config, inputs_validation_config) VALUES ($1, $2, $3, $4)",
        [id, seed.name, seed.config ?? {}, seed.inputsValidationConfig],
      );
      for (const [subject, roles] of Object.entries(seed.members)) {
        await sql("INSERT INTO users (subject) VALUES ($1) ON CONFLICT DO NOTHING", [subject]);
        await sql("INSERT INTO memberships SELECT id, $2, $3 FROM users WHERE subject = $1", [
          subject,
          id,
          roles,
        ]);
      }
      return id;
    },

    async seedPatients(organizationId: string, ids: string[]): Promise<void> {
      await sql(
        `WITH counter AS (
           UPDATE workspaces SET last_patient_number = last_patient_number + cardinality($2::text[]) WHERE id = $1
           RETURNING last_patient_number - cardinality($2::text[]) AS previous)
         INSERT INTO patients (workspace_id, id, number)
         SELECT $1, id, previous + position FROM counter, unnest($2::text[]) WITH ORDINALITY AS given (id, position)`,
        [organizationId, ids],
      );
    },

    /** Ends the server at once, as a crash does. PostgreSQL keeps running. */
    kill: () => end((running) => running.kill("SIGKILL")),
    /** Writes the text to the server's standard input, closes the input, and waits for the exit. */
    closeInput: (text = "") => end((running) => running.stdin.end(text)),

    /** Kills the server if it runs, and starts it again on the same port and data. */
    async restart(): Promise<void> {
      await api.kill();
      server = await launch(config);
    },

    async stop(): Promise<void> {
      await api.kill();
      await pool.end();
      await postgres.stop();
      await rm(filesDir, { recursive: true, force: true });
    },
  };

  try {
    await api.restart();
  } catch (error) {
    await api.stop();
    throw error;
  }
  return api;
}
