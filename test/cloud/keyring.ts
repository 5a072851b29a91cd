// A private D-Bus session with an unlocked GNOME Keyring.

import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { root } from "../../scripts/prepare.mjs";
import { PATIENCE_MS } from "../patience.ts";

/** Lists no service folders, so the bus starts no other daemon on demand. */
const busConfig = (socket: string) => `<busconfig>
  <type>session</type>
  <listen>unix:path=${socket}</listen>
  <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
</busconfig>`;

/**
 * Starts the bus, then the keyring daemon on it, and returns only once a password could be stored.
 * All files of both daemons live in one temporary folder, which `stop` deletes.
 */
export async function startKeyring() {
  const folder = await mkdtemp(join(tmpdir(), "vistrel-keyring-"));
  const socket = join(folder, "bus");
  const configFile = join(folder, "bus.conf");
  await writeFile(configFile, busConfig(socket));
  const env = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${socket}` };
  // HOME and the runtime directory point into the temporary folder, which keeps the user's own
  // keyring files out of play.
  const daemonEnv = { ...env, PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder };

  const bus = spawn("dbus-daemon", ["--nofork", "--print-address", `--config-file=${configFile}`], {
    env: daemonEnv,
    stdio: ["ignore", "pipe", "ignore"],
  });
  // The bus prints its address once it listens, so the keyring daemon started next finds the
  // socket. The signal turns a silent bus into an error.
  await once(bus.stdout, "data", { signal: AbortSignal.timeout(PATIENCE_MS) });
  const daemon = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], {
    env: daemonEnv,
    stdio: ["pipe", "ignore", "ignore"],
  });
  // `--unlock` reads the password up to the end of the input, so the stream must be closed as well
  // as written.
  daemon.stdin.end("test password");
  // Listened for from the start, so that `stop` also finishes when a daemon has ended before it is
  // called.
  const exits = [daemon, bus].map((child) => once(child, "exit"));

  /** In a child process, because a process keeps the first session bus that it has connected to. */
  async function evaluate(expression: string, ...values: string[]): Promise<unknown> {
    // `expression` becomes code, whereas the values travel as arguments and need no quoting. Under
    // `-e` they begin at index 1 of `process.argv`. A call that returns undefined prints "null",
    // which `JSON.parse` accepts.
    const script = `const { Entry, findCredentials } = require("@napi-rs/keyring");
      const [service, account, password] = process.argv.slice(1);
      console.log(JSON.stringify(${expression} ?? null));`;
    // The working directory lets `require` in the inline script resolve the package from the
    // repository's modules.
    const { stdout } = await promisify(execFile)(process.execPath, ["-e", script, ...values], {
      cwd: root,
      env,
    });
    return JSON.parse(stdout);
  }

  const keyring = {
    /** Points a process at this keyring. */
    env,
    list: (service: string) =>
      evaluate("findCredentials(service)", service) as Promise<{ account: string; password: string }[]>,
    async set(service: string, account: string, password: string): Promise<void> {
      const entry = `new Entry(service, account, { linux: { store: "secret-service" } })`;
      await evaluate(`${entry}.setPassword(password)`, service, account, password);
    },
    async stop(): Promise<void> {
      for (const child of [daemon, bus]) child.kill("SIGKILL");
      await Promise.all(exits);
      await rm(folder, { recursive: true, force: true });
    },
  };

  // The daemon gives no signal of its own here, so a trial write is repeated every 50 ms until it
  // succeeds. After the deadline both daemons are stopped and the last error is thrown.
  for (const end = Date.now() + PATIENCE_MS; ; await wait(50)) {
    try {
      await keyring.set("readiness check", "test", "test");
      return keyring;
    } catch (error) {
      if (Date.now() < end) continue;
      await keyring.stop();
      throw error;
    }
  }
}
