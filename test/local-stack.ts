// The real local stack in a temporary home, without the rest of the program, and a client for its API.
import { randomUUID } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync, readlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Folders } from "@vistrel/shell";
import sharp from "sharp";
import { Service } from "../packages/shell/src/service.ts";
import localConfig from "../resources/local/config.json" with { type: "json" };
import { type LocalStackHost, LocalStackManager } from "../src/main/local-stack/local-stack-manager.ts";
import type { AppConfig } from "../src/shared/contract/index.ts";

export const LOCAL_CONFIG = localConfig;
/**
 * The name goes beyond Latin-1, so a wrong encoding on the way to the database or the report
 * becomes visible.
 */
export const ADMIN = {
  name: "Dr. Žofia Kráľová",
  email: "zofia@clinic.example",
  password: "correct horse 42",
};

const application = fileURLToPath(new URL("..", import.meta.url));

/** The name has a blank and a quote, which a command line must not trip over. */
export const makeHome = () => mkdtempSync(join(tmpdir(), "vistrel local's "));

/**
 * Builds a manager without starting anything. The host has just the members listed here, and the
 * casts hide from the type check whatever else the manager might read.
 */
export function createStack(home: string, config: Partial<AppConfig> = {}, onCrash = () => {}) {
  const host = {
    folders: { application, documents: join(home, "Documents"), userData: home } as Folders,
    version: "1.0.0",
    installed: false,
    executablePath: process.execPath,
    startService: (file, options = {}) => new Service(file, options),
  } as LocalStackHost;
  const defaults = {
    localApiJarPath: "",
    localApiArgs: [] as string[],
    localJavaHome: "",
    localBackupDir: "",
    localStorageDataDir: join(home, "storage"),
    localPostgresUser: "Clinic_Owner",
    localPostgresDatabase: "Clinic",
  };
  // Later entries win: the caller's `config` over the defaults for a temporary home, and those
  // over the shipped local configuration.
  return new LocalStackManager(host, { ...LOCAL_CONFIG, ...defaults, ...config } as AppConfig, onCrash);
}

/** A JPEG of noise, different at every call. */
export function makePhoto(width = 640, height = 480): Promise<Buffer> {
  const noise = { type: "gaussian", mean: 128, sigma: 30 } as const;
  return sharp({ create: { width, height, channels: 3, background: "black", noise } })
    .jpeg()
    .toBuffer();
}

/** Signs in as the administrator. If the database is new, the setup secret creates this user first. */
export async function signInToApi(apiBaseUrl: string, setupSecret = "") {
  // Stands in for a browser's cookie store, as `fetch` in Node keeps no cookies between requests.
  let cookie = "";
  async function send(path: string, body?: object, extraHeaders = {}) {
    // A form must not get the JSON content type: `fetch` sets its own header with the boundary
    // that separates the parts.
    const isJson = body && !(body instanceof FormData);
    const response = await fetch(new URL(path, apiBaseUrl), {
      method: body ? "POST" : "GET",
      headers: { cookie, ...(isJson && { "content-type": "application/json" }), ...extraHeaders },
      body: isJson ? JSON.stringify(body) : body,
    });
    if (!response.ok) throw new Error(`HTTP ${response.status} for ${path}: ${await response.text()}`);
    // Keeps the name and value and drops the attributes: "sid=1; Path=/" becomes "sid=1". A
    // response that sets no cookie leaves the old one in force.
    cookie = response.headers.get("set-cookie")?.split(";")[0] ?? cookie;
    return response;
  }
  const json = async <T>(...request: Parameters<typeof send>) => (await (await send(...request)).json()) as T;

  const { setupRequired } = await json<{ setupRequired: boolean }>("auth/local/setup");
  const path = setupRequired ? "auth/local/setup/first-user" : "auth/login";
  // Both paths get the same body and header, and the cookie in the response signs in the requests
  // that follow.
  await send(path, ADMIN, { "x-vistrel-setup-secret": setupSecret });

  return {
    async addSubmission(name: string, photos: Buffer[]) {
      const { id } = await json<{ id: string }>("submissions", { name, type: "DIAGNOSIS" });
      // One upload after the other, so the photos arrive in the order of the list.
      for (const photo of photos) {
        const form = new FormData();
        form.set("image", new Blob([photo]), "photo.jpg");
        // A new key for each photo makes it an upload of its own and not the repetition of an
        // earlier one.
        await send(`submissions/${id}/images/L2/quadrant/A`, form, {
          "idempotency-key": `"${randomUUID()}"`,
        });
      }
      return id;
    },

    async report(submissionId: string): Promise<ArrayBuffer> {
      return (await send(`submissions/${submissionId}/report`)).arrayBuffer();
    },

    /** Downloads every photo, by the name of its submission. */
    async photos(): Promise<Record<string, Buffer[]>> {
      const photos: Record<string, Buffer[]> = {};
      const { submissions } = await json<{ submissions: { id: string; name: string }[] }>("submissions");
      for (const { id, name } of submissions) {
        const path = `submissions/${id}/images/files/size/FULL/presigned-url`;
        const links = Object.values(await json<Record<string, { url: string }>>(path));
        // Submissions of the same name would overwrite each other here, so tests need distinct
        // names.
        photos[name] = await Promise.all(
          links.map(async ({ url }) => Buffer.from(await (await send(url)).arrayBuffer())),
        );
      }
      return photos;
    },
  };
}

/**
 * The first line of PostgreSQL's pid file is the server's pid, and parsing stops at the line
 * break. Throws if the file does not exist.
 */
export function postgresPid(storageDataDir: string): number {
  return Number.parseInt(readFileSync(join(storageDataDir, "db/postmaster.pid"), "utf8"), 10);
}

/** The running processes whose command line or environment contains the text. */
export function processesWith(text: string): number[] {
  const mentions = (file: string) => {
    try {
      // A process can end between the listing and this read, or belong to another user. Both count
      // as no match.
      return readFileSync(file, "utf8").includes(text);
    } catch {
      return false;
    }
  };
  return readdirSync("/proc")
    .filter(
      (pid) => /^\d+$/.test(pid) && (mentions(`/proc/${pid}/cmdline`) || mentions(`/proc/${pid}/environ`)),
    )
    .map(Number);
}

/** The processes that listen on the URL's port of 127.0.0.1. */
export function apiPids(apiUrl: string): number[] {
  // The kernel's table has ports as four hexadecimal digits: 8080 becomes "1F90", and 80 becomes
  // "0050".
  const port = Number(new URL(apiUrl).port).toString(16).toUpperCase().padStart(4, "0");
  const listener = new RegExp(`^ *\\d+: 0100007F:${port} 00000000:0000 0A(?: +\\S+){5} +(\\d+)`, "m");
  const [, inode] = listener.exec(readFileSync("/proc/net/tcp", "utf8")) ?? [];
  // No listener means an empty list, which is how callers see that the API has ended.
  if (!inode) return [];
  const hasSocket = (pid: string) => {
    try {
      const folder = `/proc/${pid}/fd`;
      // An open socket appears among a process's file descriptors as a link that names its inode,
      // which leads from the port to the process.
      return readdirSync(folder).some((file) => readlinkSync(join(folder, file)) === `socket:[${inode}]`);
    } catch {
      return false;
    }
  };
  return readdirSync("/proc").filter(hasSocket).map(Number);
}
