// A user's computer from which the test cloud is reachable.
import { execFile } from "node:child_process";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { promisify } from "node:util";
import type { Gateway } from "./gateway.ts";
import { startKeyring } from "./keyring.ts";

export type Computer = Awaited<ReturnType<typeof startComputer>>;

/** A home folder that trusts the test CA, a keyring, the gateway as system proxy, and a stand-in for the browser. */
export async function startComputer(gateway: Gateway) {
  const home = await mkdtemp(join(tmpdir(), "vistrel-home-"));
  const [bin, certificates, opened] = [join(home, "bin"), join(home, ".pki/nssdb"), join(home, "opened.txt")];
  for (const folder of [bin, certificates]) await mkdir(folder, { recursive: true });
  await writeFile(opened, "");
  await writeFile(join(bin, "xdg-open"), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`, { mode: 0o755 });
  const certutil = (...args: string[]) =>
    promisify(execFile)("certutil", ["-d", `sql:${certificates}`, ...args]);
  await certutil("-N", "--empty-password");
  await certutil("-A", "-n", "Vistrel test CA", "-t", "C,,", "-i", gateway.caFile);
  const keyring = await startKeyring();

  return {
    home,
    keyring,
    env: {
      ...keyring.env,
      HOME: home,
      PATH: `${bin}${delimiter}${process.env.PATH}`,
      NODE_EXTRA_CA_CERTS: gateway.caFile,
      https_proxy: gateway.url,
    },
    /** Every URL and path that was handed to the system browser or file manager so far. */
    opened: async () => (await readFile(opened, "utf8")).split("\n").filter(Boolean),
    async stop(): Promise<void> {
      await keyring.stop();
      await rm(home, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
