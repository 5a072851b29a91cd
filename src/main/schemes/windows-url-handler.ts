import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** Makes a command the current user's handler of a URL scheme. Rejects if the registry refuses. */
export async function registerWindowsProtocolClient(scheme: string, command: string[]): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const commandLine = [...command, "%1"].map((part) => `"${part}"`).join(" ");
  for (const entry of [
    [key, "/ve", "/d", `URL:${scheme}`],
    [key, "/v", "URL Protocol", "/d", ""],
    [`${key}\\shell\\open\\command`, "/ve", "/d", commandLine],
  ]) {
    await promisify(execFile)("reg", ["add", ...entry, "/f"], { windowsHide: true });
  }
}
