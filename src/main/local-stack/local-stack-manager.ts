import { randomBytes } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Shell } from "@vistrel/shell";
import {
  KILL_GRACE_MS,
  LOCAL_API_BASE_URL,
  LOCAL_WEB_BASE_URL,
  LOGS_DIR_NAME,
} from "../../shared/constants.ts";
import type { AppConfig, LocalRuntimeInfo } from "../../shared/contract/index.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";
import { isFile } from "../foundation/file-type.ts";
import { buildOrbelleHttpUserAgent } from "../foundation/http-user-agent.ts";
import { resolveApiCommand } from "./api/api-command.ts";
import { API_STOP_TIMEOUT_MS, LocalApiProcess } from "./api/api-process.ts";
import { backupDatabase, backupFileName, cleanUpBackup } from "./backup/backup.ts";
import { DatabaseRestore } from "./backup/restore.ts";
import {
  type DocxRendererHandle,
  resolveDocxTemplateRendererDir,
  startDocxTemplateRenderer,
} from "./docx-renderer/launcher.ts";
import { defaultLocalStorageDataDir, resolveBundledPath, resolveFilesPath, resolvePath } from "./paths.ts";
import { createCredentials } from "./postgres/credentials.ts";
import {
  POSTGRES_START_TIMEOUT_MS,
  POSTGRES_STOP_TIMEOUT_MS,
  PostgresServer,
} from "./postgres/postgres-server.ts";
import { findStorageFolder, requirePhotoFolder } from "./storage-folder.ts";
import { loopbackUrl } from "./utils.ts";

const log = createLogger("local-stack");

export type LocalStackHost = Pick<
  Shell,
  "folders" | "version" | "installed" | "executablePath" | "startService"
>;

export interface StopOptions {
  /** Called before each step with that step's own time limit, so that a watchdog can allow for it. */
  onStep?(timeoutMs: number): void;
}

/** A restore failed and left the program without its API. */
export class LocalRestoreApiRestartError extends Error {
  override readonly name = "LocalRestoreApiRestartError";
  readonly restoreError: unknown;

  constructor(restoreError: unknown, restartError: unknown) {
    super("Local database restore failed and the application service could not restart", {
      cause: restartError,
    });
    this.restoreError = restoreError;
  }
}

/** Runs the back end of local mode: PostgreSQL, the DOCX renderer and the API. The caller holds the folder's lock. */
export class LocalStackManager {
  readonly storageDataDir: string;
  /** Proves to the API that this program asks for the first administrator. */
  readonly setupSecret = randomBytes(32).toString("base64url");
  readonly #app: LocalStackHost;
  readonly #config: AppConfig;
  readonly #onCrash: () => void;
  readonly #runtimeDir: string;
  readonly #logsDir: string;
  readonly #userAgent: string;

  #postgres: PostgresServer | undefined;
  #docxRenderer: DocxRendererHandle | undefined;
  #api: LocalApiProcess | undefined;
  #runtime: LocalRuntimeInfo | undefined;
  #crashed = false;

  #starting: Promise<LocalRuntimeInfo> | undefined;
  #stopping: Promise<void> | undefined;
  #maintenance: Promise<unknown> | undefined;

  /** `onCrash` is called at most once, when the API or PostgreSQL exits by itself. */
  constructor(app: LocalStackHost, config: AppConfig, onCrash: () => void) {
    this.#app = app;
    // A copy: a storage folder that the user chooses later applies to the next run only.
    this.#config = structuredClone(config);
    this.#onCrash = onCrash;
    this.#runtimeDir = defaultLocalStorageDataDir(app.folders);
    this.#logsDir = join(app.folders.userData, LOGS_DIR_NAME);
    this.#userAgent = buildOrbelleHttpUserAgent({ appVersion: app.version });
    this.storageDataDir = findStorageFolder(config.localStorageDataDir, app.folders);
  }

  get isDatabaseMaintenanceInProgress(): boolean {
    return this.#maintenance !== undefined;
  }

  /** True as long as a server runs on the storage folder, including one that did not obey `stop`. */
  get isDatabaseRunning(): boolean {
    return this.#postgres?.running ?? false;
  }

  getRuntimeInfo(): LocalRuntimeInfo | undefined {
    return this.#runtime && { ...this.#runtime };
  }

  /** A failed start stops whatever it has started. */
  async start(): Promise<LocalRuntimeInfo> {
    this.#starting ??= this.#startServices();
    try {
      return { ...(await this.#starting) };
    } catch (error) {
      log.error("Local mode stack failed to start", { error: describeError(error).message });
      await this.stop();
      throw error;
    }
  }

  /** Waits for a running start, backup or restore, then stops the services in reverse order. */
  stop(options: StopOptions = {}): Promise<void> {
    this.#stopping ??= this.#stopServices(options).finally(() => {
      this.#starting = undefined;
      this.#stopping = undefined;
    });
    return this.#stopping;
  }

  /** For a forced exit. The API and the renderer end with this process; PostgreSQL would not. */
  stopDatabaseSync(): void {
    this.#postgres?.stopSync();
  }

  getDefaultBackupPath(): string {
    const folder = resolvePath(this.#app, this.#config.localBackupDir) || join(this.#runtimeDir, "backups");
    return join(folder, backupFileName(this.#config.localPostgresDatabase));
  }

  /** Resolves to the archive's path. Fails with `MissingPhotosError` if more photos than the given number lack a file. */
  backupDatabase(destination: string, acceptedMissingPhotos = 0): Promise<string> {
    return this.#runDatabaseMaintenance("backup", (postgres) =>
      backupDatabase(postgres, this.storageDataDir, destination, acceptedMissingPhotos),
    );
  }

  /**
   * Resolves to the archive's absolute path. The API is stopped meanwhile and returns on the same port. Fails with
   * `UnknownFunctionsError` if the archive has functions that neither the current database has nor the caller accepts.
   */
  restoreDatabase(archivePath: string, acceptedFunctions: string[] = []): Promise<string> {
    return this.#runDatabaseMaintenance("restore", async (postgres, { apiPort }) => {
      const archive = resolve(archivePath.trim());
      if (!isFile(archive)) throw new ExpectedUserError(`Backup file not found: ${archive}`);
      log.info("Restoring local backup", { path: archive });
      await this.#restore(postgres, apiPort, archive, acceptedFunctions);
      log.info("Local restore completed");
      return archive;
    });
  }

  async #startServices(): Promise<LocalRuntimeInfo> {
    const config = this.#config;
    mkdirSync(this.#logsDir, { recursive: true });
    const webRootDir = this.#resolveRequiredBundledPath("localWebAppDir");
    const index = join(webRootDir, "index.html");
    if (!isFile(index)) throw new Error(`Missing Angular index.html at ${index}`);

    this.#postgres ??= new PostgresServer({
      binDir: join(this.#resolveRequiredBundledPath("localPostgresDir"), "bin"),
      storageDataDir: this.storageDataDir,
      runtimeDir: this.#runtimeDir,
      logsDir: this.#logsDir,
      credentials: createCredentials(config.localPostgresUser, config.localPostgresDatabase),
      onCrash: () => this.#reportCrash("PostgreSQL"),
    });
    // Side by side, to shorten the start. Both must have settled before a failure stops them.
    const starts = [this.#startDatabase(this.#postgres), this.#startDocxRenderer()] as const;
    await Promise.allSettled(starts);
    const [, docxRenderer] = await Promise.all(starts);
    await requirePhotoFolder(this.storageDataDir, this.#postgres);

    const apiPort = await this.#startApi(this.#postgres);

    this.#runtime = {
      enabled: true,
      error: null,
      runtimeDir: this.#runtimeDir,
      apiPort,
      postgresPort: this.#postgres.port,
      docxTemplateRendererPort: docxRenderer.port,
      // Without the secret in the service's URL: this record is logged and shown to the page.
      docxTemplateRenderingServiceURI: loopbackUrl(docxRenderer.port),
      apiBaseUrl: `${loopbackUrl(apiPort)}/`,
      webBaseUrl: LOCAL_WEB_BASE_URL,
      storageDataDir: this.storageDataDir,
      webRootDir,
    };
    log.info("Local mode stack started", this.#runtime);
    return this.#runtime;
  }

  async #stopServices({ onStep }: StopOptions): Promise<void> {
    // A forced exit during the start could miss a server that is only just launching.
    onStep?.(POSTGRES_START_TIMEOUT_MS);
    // The caller of `start` receives its error.
    await this.#starting?.catch(() => {});
    if (this.#maintenance !== undefined) {
      log.info("Waiting for local database maintenance before stopping the stack");
      await this.#maintenance.catch((error: unknown) =>
        log.warn("Local database maintenance failed during shutdown", {
          error: describeError(error).message,
        }),
      );
    }
    onStep?.(API_STOP_TIMEOUT_MS);
    await this.#api?.stop();
    onStep?.(KILL_GRACE_MS);
    await this.#docxRenderer?.stop();
    onStep?.(POSTGRES_STOP_TIMEOUT_MS);
    await this.#postgres?.stop();
    this.#api = undefined;
    this.#docxRenderer = undefined;
    this.#runtime = undefined;
  }

  async #startDatabase(postgres: PostgresServer): Promise<void> {
    // First, because PostgreSQL may need the space.
    await cleanUpBackup(this.storageDataDir);
    const databases = await postgres.start();
    await new DatabaseRestore(postgres, this.storageDataDir).cleanUp(databases);
  }

  async #startDocxRenderer(): Promise<DocxRendererHandle> {
    const folder = resolveDocxTemplateRendererDir(
      this.#config.localDocxTemplateRendererDir,
      this.#resolveBundled,
    );
    this.#docxRenderer = await startDocxTemplateRenderer(this.#app, folder, this.#userAgent);
    return this.#docxRenderer;
  }

  /** Resolves to the API's port. */
  async #startApi(
    postgres: PostgresServer,
    fixed: { port?: number; apiBaseURI?: string } = {},
  ): Promise<number> {
    const filesPath = resolveFilesPath(this.storageDataDir);
    mkdirSync(filesPath, { recursive: true, mode: 0o700 });
    this.#api = await LocalApiProcess.start({
      command: resolveApiCommand(this.#config, this.#resolveBundled),
      localApiConfigPath: this.#config.localApiConfigPath,
      resolvePath: this.#resolveBundled,
      ...fixed,
      credentials: postgres.credentials,
      postgresPort: postgres.port,
      docxTemplateRenderingServiceURI: this.#docxRenderer?.serviceURI ?? "",
      filesPath,
      setupSecret: this.setupSecret,
      logsDir: this.#logsDir,
      userAgent: this.#userAgent,
      onCrash: () => this.#reportCrash("Local API"),
    });
    return this.#api.port;
  }

  /** On the earlier port, because the page and the configuration hold the API's URL. */
  async #restartApi(postgres: PostgresServer, port: number): Promise<void> {
    await this.#startApi(postgres, { port, apiBaseURI: LOCAL_API_BASE_URL });
  }

  #reportCrash(service: string): void {
    if (this.#stopping !== undefined || this.#crashed) return;
    this.#crashed = true;
    log.error(`${service} crashed mid-execution`);
    this.#onCrash();
  }

  async #restore(
    postgres: PostgresServer,
    apiPort: number,
    archive: string,
    acceptedFunctions: string[],
  ): Promise<void> {
    const restore = new DatabaseRestore(postgres, this.storageDataDir);
    // Before the check, which reads the whole archive: a photo stored meanwhile would be replaced with the database.
    await this.#api?.stop();
    try {
      await restore.check(archive);
      await restore.stage(archive, acceptedFunctions);
      await restore.swap();
      // The API refuses a database that a newer version wrote; the previous state then comes back.
      await this.#restartApi(postgres, apiPort);
      await restore.commit();
    } catch (restoreError) {
      log.error("Local restore failed", { error: describeError(restoreError).message });
      try {
        await this.#api?.stop();
        await restore.cleanUp();
        await this.#restartApi(postgres, apiPort);
      } catch (restartError) {
        log.error("Local API restart after restore failure also failed", describeError(restartError));
        throw new LocalRestoreApiRestartError(restoreError, restartError);
      }
      throw restoreError;
    }
    // The next start tries again.
    await restore
      .cleanUp()
      .catch((error) => log.warn("Could not delete the replaced data", describeError(error)));
  }

  async #runDatabaseMaintenance<Result>(
    label: "backup" | "restore",
    operation: (postgres: PostgresServer, runtime: LocalRuntimeInfo) => Promise<Result>,
  ): Promise<Result> {
    if (this.#stopping !== undefined) {
      throw new ExpectedUserError(`Cannot start local database ${label} while the app is shutting down`);
    }
    if (this.isDatabaseMaintenanceInProgress)
      throw new ExpectedUserError("Another local database backup or restore is already running");
    if (!this.#postgres || !this.#runtime) throw new ExpectedUserError("Local mode database is not running");
    const running = operation(this.#postgres, this.#runtime);
    this.#maintenance = running;
    try {
      return await running;
    } finally {
      this.#maintenance = undefined;
    }
  }

  readonly #resolveBundled = (path: string) => resolveBundledPath(this.#app, path);

  #resolveRequiredBundledPath(field: "localWebAppDir" | "localPostgresDir"): string {
    const path = this.#resolveBundled(this.#config[field]);
    if (!path) throw new Error(`Missing required local mode config field: ${field}`);
    return path;
  }
}
