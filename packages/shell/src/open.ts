// Hands files and addresses to the programs that the user has chosen for them.
import { spawn } from "node:child_process";
import { access } from "node:fs/promises";
import { resolve } from "node:path";

const SAFE_PROTOCOLS = ["http:", "https:", "mailto:", "tel:"];

export async function openExternal(address: string): Promise<void> {
  const { protocol, href } = new URL(address);
  if (!SAFE_PROTOCOLS.includes(protocol))
    throw new Error(`Addresses of the kind "${protocol}" are not opened`);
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
    // Some openers stay until the program that they started ends, so only an early failure is one.
    const started = setTimeout(done, 2000);
    child.once("exit", (code) => {
      clearTimeout(started);
      if (code === 0) done();
      else failed(new Error(`The system could not open ${target} (${command} ended with ${code})`));
    });
    child.unref();
  });
}
