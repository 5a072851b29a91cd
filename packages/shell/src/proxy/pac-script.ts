// Runs proxy auto-config (PAC) scripts. They come from the network, so they run in a WebAssembly sandbox.
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { createPacResolver } from "pac-resolver";
import { QuickJS } from "quickjs-wasi";

const DOWNLOAD_TIMEOUT_MS = 5000;
/** Bounds one evaluation, including the script's DNS look-ups. */
const RUN_TIMEOUT_MS = 5000;

/** Returns the script's `FindProxyForURL`. */
export async function loadPacScript(url: string): Promise<(target: URL) => Promise<string>> {
  const source = await download(new URL(url));
  let deadline = Date.now() + RUN_TIMEOUT_MS;
  const vm = await QuickJS.create({
    wasm: await readFile(createRequire(import.meta.url).resolve("quickjs-wasi/quickjs.wasm")),
    interruptHandler: () => Date.now() > deadline,
  });
  const findProxyForURL = createPacResolver(vm, source);
  return (target) => {
    deadline = Date.now() + RUN_TIMEOUT_MS;
    // As in browsers, the script sees no path or query, which may hold secrets.
    return findProxyForURL(`${target.origin}/`);
  };
}

async function download(url: URL): Promise<string> {
  if (url.protocol === "file:") return readFile(url, "utf8");
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) });
  if (!response.ok)
    throw new Error(`The proxy auto-config script could not be loaded: HTTP ${response.status}`);
  return response.text();
}
