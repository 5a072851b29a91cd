// Opens files and URLs in the user's default applications.
import { spawn } from "node:child_process";
import { access } from "node:fs/promises";
import { resolve } from "node:path";

const SAFE_PROTOCOLS = ["http:", "https:", "mailto:", "tel:"];
/** The only page of the Windows settings that may be opened. */
const OPTIONAL_FEATURES_URL = "ms-settings:optionalfeatures";

export async function openExternal(address: string): Promise<void> {
  const { protocol, href } = new URL(address);
  if (!SAFE_PROTOCOLS.includes(protocol) && href !== OPTIONAL_FEATURES_URL)
    throw new Error(`URLs with the protocol "${protocol}" are not allowed`);
  await openWithSystem(href);
}

export async function openPath(path: string): Promise<void> {
  const absolute = resolve(path);
  await access(absolute);
  await openWithSystem(absolute);
}

function openWithSystem(target: string): Promise<void> {
  const [command, ...args] =
    process.platform === "win32"
      ? ["rundll32", "url.dll,FileProtocolHandler", target]
      : [process.platform === "darwin" ? "open" : "xdg-open", target];
  return new Promise((done, failed) => {
    const child = spawn(command!, args, { stdio: "ignore", detached: true });
    child.once("error", failed);
    // Some openers block until the launched application exits, so only an early exit counts as a failure.
    const started = setTimeout(done, 2000);
    child.once("exit", (code) => {
      clearTimeout(started);
      if (code === 0) done();
      else failed(new Error(`The system could not open ${target} (${command} exited with code ${code})`));
    });
    child.unref();
  });
}
