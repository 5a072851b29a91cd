// The DOCX renderer process: loads the library from its working folder and serves it on the loopback address.
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { connectToMain } from "@vistrel/shell/service";
import { LOCAL_HOST } from "../../../shared/constants.ts";
import { isFile } from "../../foundation/file-type.ts";
import { loopbackUrl } from "../utils.ts";
import { type DocxRendererWorkerMessage, RENDERER_MODULE } from "./protocol.ts";
import { createRenderServer, describeFailure } from "./render-server.ts";

const CLOSE_GRACE_MS = 1500;
/** Time for the error message to reach the main process. */
const EXIT_DELAY_MS = 25;

const main = connectToMain();
const post = (message: DocxRendererWorkerMessage) => main.post(message);
let server: Server | undefined;
let shuttingDown = false;

function shutdown(exitCode: number): void {
  if (shuttingDown) return;
  shuttingDown = true;
  const exit = () => process.exit(exitCode);
  if (server) server.close(exit);
  else exit();
  setTimeout(exit, CLOSE_GRACE_MS);
}

function fail(error: unknown): void {
  post({ type: "startup-error", error: describeFailure(error) });
  setTimeout(shutdown, EXIT_DELAY_MS, 1);
}

main.onMessage((message) => {
  if ((message as DocxRendererWorkerMessage | null)?.type === "shutdown") shutdown(0);
});
for (const signal of ["SIGTERM", "SIGINT"]) process.on(signal, () => shutdown(0));

try {
  const modulePath = resolve(RENDERER_MODULE);
  if (!isFile(modulePath)) throw new Error(`Docx template renderer module not found: ${modulePath}`);
  const { createRenderer } = await import(pathToFileURL(modulePath).href);
  if (typeof createRenderer !== "function") {
    throw new Error("Docx template renderer module does not export createRenderer(config)");
  }
  const secret = randomBytes(32).toString("base64url");
  const render = createRenderer({ allowedURIPrefixesToLoad: [`http://${LOCAL_HOST}:`] });
  server = createRenderServer(render, secret);
  await once(server.listen(0, LOCAL_HOST), "listening");
  server.on("error", fail);
  const { port } = server.address() as AddressInfo;
  post({ type: "ready", port, serviceURI: `${loopbackUrl(port)}/${secret}` });
} catch (error) {
  fail(error);
}
