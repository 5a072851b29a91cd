import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { ServiceProcess, Shell } from "@vistrel/shell";
import { HEADER_USER_AGENT, KILL_GRACE_MS, POLL_INTERVAL_MS_250 } from "../../../shared/constants.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { builtFile } from "../../foundation/built-file.ts";
import { isFile, isFolder } from "../../foundation/file-type.ts";
import type { PathResolver } from "../paths.ts";
import { appendOutputTail, resolvesWithin } from "../utils.ts";
import { type DocxRendererWorkerMessage, RENDERER_MODULE } from "./protocol.ts";

const log = createLogger("local-stack:docx-renderer");

const WORKER_START_TIMEOUT_MS = 15_000;
const STATUS_PROBES = 40;
const STATUS_REQUEST_TIMEOUT_MS = 3000;

interface Endpoint {
  port: number;
  /** Contains the renderer's secret: never log it. */
  serviceURI: string;
}

export interface DocxRendererHandle extends Endpoint {
  /** Never fails. */
  stop(): Promise<void>;
}

export function resolveDocxTemplateRendererDir(configured: string, resolvePath: PathResolver): string {
  if (!configured) throw new Error("Local mode requires localDocxTemplateRendererDir");
  const folder = resolvePath(configured);
  if (!isFolder(folder)) throw new Error(`Docx template renderer directory not found: ${folder}`);
  return folder;
}

/** Resolves once the renderer answers HTTP requests. */
export async function startDocxTemplateRenderer(
  shell: Pick<Shell, "startService">,
  rendererDir: string,
  userAgent: string,
): Promise<DocxRendererHandle> {
  const modulePath = join(rendererDir, RENDERER_MODULE);
  if (!isFile(modulePath)) {
    throw new Error(`Docx template renderer has not been built: ${modulePath}. Run "npm run build".`);
  }
  const workerPath = fileURLToPath(builtFile("docx-renderer.process.js"));
  if (!isFile(workerPath)) throw new Error(`Docx template renderer worker not found: ${workerPath}`);

  const worker = shell.startService(workerPath, { name: "Orbelle DOCX Renderer", cwd: rendererDir });
  let outputTail = "";
  for (const stream of [worker.stdout, worker.stderr]) {
    stream.on("data", (chunk) => {
      outputTail = appendOutputTail(outputTail, chunk);
    });
  }
  const exit = new Promise<number | null>((resolve) => worker.once("exit", resolve));
  const stop = async () => {
    worker.post({ type: "shutdown" } satisfies DocxRendererWorkerMessage);
    if (!(await resolvesWithin(exit, KILL_GRACE_MS))) worker.kill();
  };

  try {
    const endpoint = await waitForWorkerReady(worker, () => outputTail);
    await waitForStatus(`${endpoint.serviceURI}/status`, userAgent);
    void exit.then((code) => {
      if (code === 0) log.info("Docx template renderer utility process exited", { code });
      else log.error("Docx template renderer utility process exited", { code, outputTail });
    });
    log.info("Docx template renderer ready", { rendererDir, port: endpoint.port, processId: worker.pid });
    return { ...endpoint, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

function waitForWorkerReady(worker: ServiceProcess, outputTail: () => string): Promise<Endpoint> {
  let timer: NodeJS.Timeout;
  return new Promise<Endpoint>((resolve, reject) => {
    const fail = (reason: string) =>
      reject(new Error(`Docx template renderer ${reason}\n${outputTail()}`.trim()));
    timer = setTimeout(fail, WORKER_START_TIMEOUT_MS, `did not start within ${WORKER_START_TIMEOUT_MS} ms`);
    worker.once("exit", (code) => fail(`exited before becoming ready (code ${code})`));
    worker.on("message", (received) => {
      const message = received as DocxRendererWorkerMessage | null;
      if (message?.type === "startup-error") fail(`failed to start: ${message.error}`);
      if (message?.type !== "ready") return;
      const { port, serviceURI } = message;
      if (port > 0 && serviceURI) resolve({ port, serviceURI });
      else fail("returned invalid startup details");
    });
  }).finally(() => clearTimeout(timer));
}

async function waitForStatus(statusUrl: string, userAgent: string): Promise<void> {
  for (let probe = 0; probe < STATUS_PROBES; probe++) {
    const response = await fetch(statusUrl, {
      headers: { [HEADER_USER_AGENT]: userAgent },
      signal: AbortSignal.timeout(STATUS_REQUEST_TIMEOUT_MS),
    }).catch(() => undefined);
    if (response?.ok) return;
    await sleep(POLL_INTERVAL_MS_250);
  }
  throw new Error(`Docx template renderer did not become ready at ${statusUrl}`);
}
