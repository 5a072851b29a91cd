import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { mkdir, mkdtemp, readdir, rename, rm, rmdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { LOCAL_HOST, POLL_INTERVAL_MS_250 } from "../../../shared/constants.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { atomicWriteFileSync, flushFolderSync } from "../../foundation/atomic-file.ts";
import { rotateLog } from "../log-rotation.ts";
import { chooseRandomTcpPort, isDiskFullError, redactSensitiveText } from "../utils.ts";
import type { PostgresCredentials } from "./credentials.ts";
import {
  isServerRunning,
  killServer,
  removeMisleadingPidFile,
  untilServerExits,
  watchServer,
} from "./postmaster.ts";
import { prepareRoles, RESTORE_ROLE, SUPERUSER, takeOverDatabase } from "./roles.ts";
import {
  type CommandOptions,
  parsePostgresMajorVersion,
  resolvePostgresBinary,
  runCommand,
} from "./tools.ts";

const log = createLogger("local-stack:pg");

const START_ATTEMPTS = 10;
export const POSTGRES_START_TIMEOUT_MS = 60_000;
/** In immediate mode the server kills its own processes after 5 seconds. */
const STOP_TIMEOUTS_MS = { fast: 20_000, immediate: 10_000 };
const STOP_MODES = ["fast", "immediate"] as const;
export const POSTGRES_STOP_TIMEOUT_MS = STOP_TIMEOUTS_MS.fast + STOP_TIMEOUTS_MS.immediate;
const LOG_CHECK_INTERVAL_MS = 60_000;
const NEW_CLUSTER_PREFIX = "db.initializing-";

/** What earlier versions put into pg_hba.conf while they changed the password, and left there after a crash. */
const GENERATED_TRUST_LINES =
  /^# Auto-generated password update\r?\nhost all all 127\.0\.0\.1\/32 trust\r?\nhost all all ::1\/128 trust\r?\n/gm;

export interface PostgresOptions {
  binDir: string;
  storageDataDir: string;
  /** The working folder of the tools. */
  runtimeDir: string;
  logsDir: string;
  credentials: PostgresCredentials;
  /** Called when the server exits after `start`, unless `stop` was called. */
  onCrash(): void;
}

/** For a path between double quotes in a shell command. */
const escapeForShell = (path: string) => path.replace(/[\\"$`]/g, "\\$&");

/** The private PostgreSQL server: loopback only, with a new port and a new password at every start. */
export class PostgresServer {
  readonly credentials: PostgresCredentials;
  readonly #options: PostgresOptions;
  readonly #dataDir: string;
  readonly #logPath: string;
  #port = 0;
  #stopMonitoring = () => {};

  constructor(options: PostgresOptions) {
    this.credentials = options.credentials;
    this.#options = options;
    this.#dataDir = join(options.storageDataDir, "db");
    this.#logPath = join(options.logsDir, "postgres.log");
  }

  get port(): number {
    return this.#port;
  }

  get running(): boolean {
    return isServerRunning(this.#dataDir);
  }

  /** Resolves to the names of the databases that the server found. The first attempt uses the port if it is given. */
  async start(port?: number): Promise<string[]> {
    this.requireTools("initdb", "pg_ctl", "psql", "createdb", "postgres");
    await mkdir(this.#options.runtimeDir, { recursive: true, mode: 0o700 });
    if (!existsSync(join(this.#dataDir, "PG_VERSION"))) await this.#initialize();
    // The server does not end with a program that is killed.
    await this.stop();
    this.#removeGeneratedTrustLines();
    rotateLog(this.#logPath);

    for (let attempt = 1; ; attempt++) {
      this.#port = (attempt === 1 && port) || (await chooseRandomTcpPort());
      try {
        const databases = await this.#startOnce();
        this.#monitor();
        return databases;
      } catch (error) {
        log.warn("PostgreSQL start attempt failed", {
          attempt,
          port: this.#port,
          error: describeError(error).message,
        });
        await this.stop();
        if (isDiskFullError(error)) throw error;
        // PostgreSQL does not touch the data of another major version, so a successful start needs no check.
        await this.#checkVersion();
        if (attempt === START_ATTEMPTS) throw new Error(`Could not start PostgreSQL after retries: ${error}`);
        await sleep(POLL_INTERVAL_MS_250);
      }
    }
  }

  /** Ends all sessions, and sets the passwords and settings of all roles anew. */
  async restart(): Promise<void> {
    await this.start(this.#port);
  }

  /**
   * Never fails; `running` tells whether the server is gone. A fast stop can hang, for example while the server
   * recovers from the crash of one of its processes. After an immediate stop, the next start recovers the data.
   */
  async stop(): Promise<void> {
    this.#stopMonitoring();
    for (const mode of STOP_MODES) {
      if (!this.running) return;
      try {
        await untilServerExits(this.#dataDir, () => this.run("pg_ctl", this.#stopArgs(mode)));
      } catch (error) {
        log.warn("PostgreSQL did not stop", { mode, error: describeError(error).message });
      }
    }
    if (this.running) await untilServerExits(this.#dataDir, async () => killServer(this.#dataDir));
  }

  /** For the process's exit hook, where nothing can be awaited. */
  stopSync(): void {
    for (const mode of STOP_MODES) {
      if (!this.running) return;
      const pgCtl = resolvePostgresBinary(this.#options.binDir, "pg_ctl");
      spawnSync(pgCtl, this.#stopArgs(mode), { stdio: "ignore", windowsHide: true });
    }
    if (this.running) killServer(this.#dataDir);
  }

  requireTools(...tools: string[]): void {
    for (const tool of tools) resolvePostgresBinary(this.#options.binDir, tool);
  }

  run(tool: string, args: string[], options?: CommandOptions) {
    const { binDir, runtimeDir } = this.#options;
    return runCommand(resolvePostgresBinary(binDir, tool), args, runtimeDir, options);
  }

  /** Runs a client tool against this server. */
  runClient(tool: string, args: string[], options?: CommandOptions) {
    const { user, password } = this.credentials;
    return this.#runClientAs(user, password, tool, args, options);
  }

  /** Runs a client tool with the role that loads archives. */
  runRestoreClient(tool: string, args: string[]) {
    return this.#runClientAs(RESTORE_ROLE, this.credentials.restorePassword, tool, args);
  }

  /** Runs the statements in one transaction, by default connected to the maintenance database. */
  async query(sql: string, database = "postgres"): Promise<string> {
    const args = ["-X", "-d", database, "-v", "ON_ERROR_STOP=1", "-qtAc", sql];
    return (await this.runClient("psql", args)).stdout.trim();
  }

  async listDatabases(): Promise<string[]> {
    return (await this.query("SELECT datname FROM pg_database")).split(/\r?\n/);
  }

  /** Creates the program's database if it is missing. Resolves to the databases that existed before. */
  async ensureDatabase(): Promise<string[]> {
    const { database, user } = this.credentials;
    const existing = await this.listDatabases();
    if (existing.includes(database)) return existing;
    await this.createDatabase(database, user).catch((error: unknown) => {
      const { message } = describeError(error);
      // PostgreSQL shortens long names.
      if (!/already exists/i.test(message))
        throw new Error(`Failed to create database '${database}': ${message}`, { cause: error });
    });
    return existing;
  }

  /** Only the owner can connect to the new database. */
  async createDatabase(name: string, owner: string): Promise<void> {
    await this.runClient("createdb", ["-O", owner, name]);
    await this.query(`REVOKE ALL ON DATABASE "${name}" FROM PUBLIC`);
  }

  async toolVersion(tool: string): Promise<string> {
    const { stdout, stderr } = await this.run(tool, ["--version"], { allowNonZeroExit: true });
    return (stdout || stderr).trim();
  }

  #runClientAs(role: string, password: string, tool: string, args: string[], options?: CommandOptions) {
    const connection = ["-h", LOCAL_HOST, "-p", String(this.#port), "-U", role];
    return this.run(tool, [...connection, ...args], { ...options, env: { PGPASSWORD: password } });
  }

  async #checkVersion(): Promise<void> {
    const data = parsePostgresMajorVersion(readFileSync(join(this.#dataDir, "PG_VERSION"), "utf8"));
    const binary = parsePostgresMajorVersion(await this.toolVersion("postgres"));
    if (!data || !binary || data === binary) return;
    throw new Error(
      "Configured PostgreSQL binary is not compatible with the local database directory; " +
        `binary major=${binary}; data major=${data}; data dir=${this.#dataDir}`,
    );
  }

  /** initdb writes PG_VERSION first, so an interrupted run in the data folder itself would look complete. */
  async #initialize(): Promise<void> {
    const { storageDataDir, runtimeDir } = this.#options;
    const { password } = this.credentials;
    const remove = (path: string) => rm(path, { recursive: true, force: true }).catch(() => {});
    await mkdir(storageDataDir, { recursive: true, mode: 0o700 });
    for (const name of await readdir(storageDataDir)) {
      if (name.startsWith(NEW_CLUSTER_PREFIX)) await remove(join(storageDataDir, name));
    }
    const cluster = await mkdtemp(join(storageDataDir, NEW_CLUSTER_PREFIX));
    const passwordFile = join(runtimeDir, "initdb.pw");
    try {
      await remove(passwordFile);
      await writeFile(passwordFile, `${password}\n`, { flag: "wx", mode: 0o600 });
      const settings = [
        "-U",
        SUPERUSER,
        "-A",
        "scram-sha-256",
        "--encoding",
        "UTF8",
        "--pwfile",
        passwordFile,
      ];
      await this.run("initdb", ["-D", cluster, ...settings]);
      // Fails, and keeps the folder, unless it is empty.
      if (existsSync(this.#dataDir)) await rmdir(this.#dataDir);
      await rename(cluster, this.#dataDir);
      flushFolderSync(storageDataDir);
    } finally {
      await Promise.all([remove(passwordFile), remove(cluster)]);
    }
  }

  #removeGeneratedTrustLines(): void {
    const path = join(this.#dataDir, "pg_hba.conf");
    const rules = readFileSync(path, "utf8");
    const cleaned = rules.replace(GENERATED_TRUST_LINES, "");
    if (cleaned !== rules) atomicWriteFileSync(path, cleaned);
  }

  async #startOnce(): Promise<string[]> {
    removeMisleadingPidFile(this.#dataDir);
    await this.#prepareRoles();
    // No Unix socket: Debian's socket folder is not writable for ordinary users.
    // Terse, because the details of an error quote rows, and the support report contains the log.
    const settings = `-p ${this.#port} -h ${LOCAL_HOST} -k "" -c log_error_verbosity=terse`;
    // pg_ctl starts the server through a shell. It also opens the folder after -D itself, so that path cannot be
    // escaped: pg_ctl works in the data folder, and the server gets the full path, by which it can be recognised.
    const serverOptions = `-D "${escapeForShell(this.#dataDir)}" ${settings}`;
    const logPath = escapeForShell(this.#logPath);
    // pg_ctl returns once the server accepts connections.
    const wait = ["-w", "-t", String(POSTGRES_START_TIMEOUT_MS / 1000)];
    const args = ["-D", ".", "-l", logPath, "-o", serverOptions, ...wait, "start"];
    await runCommand(resolvePostgresBinary(this.#options.binDir, "pg_ctl"), args, this.#dataDir);
    return this.ensureDatabase();
  }

  #monitor(): void {
    const logCheck = setInterval(() => rotateLog(this.#logPath), LOG_CHECK_INTERVAL_MS).unref();
    const stopWatching = watchServer(this.#dataDir, () => {
      log.error("PostgreSQL exited unexpectedly", { logPath: this.#logPath });
      this.#options.onCrash();
    });
    this.#stopMonitoring = () => {
      clearInterval(logCheck);
      stopWatching();
    };
  }

  async #prepareRoles(): Promise<void> {
    const output = await this.#runAsSuperuser("postgres", prepareRoles(this.credentials));
    for (const [, database] of output.matchAll(/datname = "(\w+)"/g)) {
      log.info("Taking over the database of an earlier version", { database });
      await this.#runAsSuperuser(database!, takeOverDatabase(database!, this.credentials));
    }
  }

  /** Single-user mode needs no password and accepts no connections. */
  async #runAsSuperuser(database: string, input: string): Promise<string> {
    const settings = [
      // Without this setting a failed statement exits with 0.
      "exit_on_error=on",
      // These keep the statement out of the output.
      "log_min_error_statement=panic",
      "log_statement=none",
      // Changing the owner locks each large object, of which there may be one for every photo.
      "max_locks_per_transaction=1000",
    ];
    const args = [
      "--single",
      "-D",
      this.#dataDir,
      ...settings.flatMap((setting) => ["-c", setting]),
      database,
    ];
    try {
      return (await this.run("postgres", args, { input })).stdout;
    } catch (error) {
      throw new Error(redactSensitiveText(describeError(error).message, this.credentials));
    }
  }

  #stopArgs(mode: (typeof STOP_MODES)[number]): string[] {
    return ["-D", this.#dataDir, "-w", "-t", String(STOP_TIMEOUTS_MS[mode] / 1000), "-m", mode, "stop"];
  }
}
