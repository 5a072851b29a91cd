// A private PostgreSQL cluster for tests, run through the same wrapper as local mode's.
import { execFile, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { root } from "../../scripts/prepare.mjs";
import { reservePort } from "./servers.ts";

const USER = "vistrel";
const tool = (name: string) => join(root, "resources/local/postgres/bin", name);

export interface TestPostgres {
  port: number;
  user: string;
  password: string;
  /** Stops the server and deletes its data. */
  stop(): Promise<void>;
}

/** Starts an empty cluster on 127.0.0.1. Its only database is "postgres". */
export async function startPostgres(): Promise<TestPostgres> {
  const folder = await mkdtemp(join(tmpdir(), "vistrel-postgres-"));
  const data = join(folder, "db");
  const password = randomBytes(18).toString("base64url");
  const passwordFile = join(folder, "password");
  await writeFile(passwordFile, password);
  const options = ["-U", USER, "-A", "scram-sha-256", "-E", "UTF8", "--pwfile", passwordFile, "--no-sync"];
  // The start is detected by an English log line, whatever the user's locale is.
  await promisify(execFile)(tool("initdb"), ["-D", data, "--lc-messages=C", ...options], { cwd: folder });

  const port = await reservePort();
  // A direct child rather than pg_ctl's daemon, so that it ends with an aborted test run.
  const server = spawn(tool("postgres"), ["-D", data, "-h", "127.0.0.1", "-p", String(port), "-k", ""], {
    cwd: folder,
    stdio: ["ignore", "ignore", "pipe"],
  });
  const exited = once(server, "exit");
  await new Promise<void>((resolve, reject) => {
    let log = "";
    server.stderr.on("data", (chunk) => {
      log = `${log}${chunk}`.slice(-4000);
      if (log.includes("ready to accept connections")) resolve();
    });
    exited.then(() => reject(new Error(`PostgreSQL did not start:\n${log}`)), reject);
  });

  return {
    port,
    user: USER,
    password,
    async stop() {
      server.kill("SIGQUIT");
      await exited;
      await rm(folder, { recursive: true, force: true });
    },
  };
}
