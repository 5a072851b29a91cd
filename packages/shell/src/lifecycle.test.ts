import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, test } from "vitest";

let home: string;
let application: string;
let program: string;
beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), "home-"));
  application = join(home, "application");
  await mkdir(join(application, "resources"), { recursive: true });
  // Inside the project, so that the npm imports resolve. A new file among the sources would make the start scripts
  // rebuild dist/ while other tests run from that folder.
  program = fileURLToPath(new URL("../../../dist/shell-test-program.js", import.meta.url));
  const entry = fileURLToPath(new URL("test-program.ts", import.meta.url));
  await build({
    entryPoints: [entry],
    outfile: program,
    bundle: true,
    platform: "node",
    format: "esm",
    packages: "external",
  });
});
afterAll(async () => {
  await Promise.all([rm(program), rm(home, { recursive: true, force: true, maxRetries: 10 })]);
});

interface Run {
  child: ChildProcess;
  /** Resolves to the exit code and signal. */
  ended: Promise<unknown[]>;
  next(): Promise<unknown>;
}

function start(env: NodeJS.ProcessEnv = {}, ...args: string[]): Run {
  const child = spawn(process.execPath, [program, ...args], {
    // The test program takes its working folder as the application folder.
    cwd: application,
    env: { ...process.env, HOME: home, XDG_CONFIG_HOME: "", ORBELLE_HEADLESS: "1", ...env },
    stdio: ["ignore", "pipe", "inherit"],
  });
  const lines = createInterface(child.stdout!)[Symbol.asyncIterator]();
  return { child, ended: once(child, "exit"), next: async () => JSON.parse((await lines.next()).value) };
}

/** The command lines of the running processes that contain the text. */
async function commandsWith(text: string): Promise<string[]> {
  const found = [];
  for (const id of await readdir("/proc")) {
    const command = await readFile(`/proc/${id}/cmdline`, "utf8").catch(() => "");
    if (/^\d+$/.test(id) && command.includes(text)) found.push(command);
  }
  return found;
}

/** The browser processes that were started on the program's profile. */
const browsers = () => commandsWith(`--user-data-dir=${home}`);

test("a second instance forwards its command line, and quitting leaves nothing behind", async () => {
  const first = start();
  expect(await first.next()).toBe("open");
  expect(await browsers()).not.toEqual([]);

  const second = start({}, "orbelle://auth/callback?code=1");
  expect(await second.next()).toBe("handed over");
  expect(await second.ended).toEqual([0, null]);
  expect(await first.next()).toEqual({ second: ["orbelle://auth/callback?code=1"] });

  first.child.kill("SIGTERM");
  expect(await first.ended).toEqual([0, null]);
  // The browser's child processes may exit slightly later.
  await expect.poll(browsers).toEqual([]);
  expect(await readdir(join(home, ".config"))).toEqual(["vistrel"]);
  expect(await readdir(join(home, ".config/vistrel"))).toEqual(["browser"]);
  expect(
    (await readdir(join(home, ".config/vistrel/browser"))).filter((name) => name.startsWith("Singleton")),
  ).toEqual([]);
});

test("killing the application ends its browser and does not block the next start", async () => {
  const killed = start();
  expect(await killed.next()).toBe("open");
  killed.child.kill("SIGKILL");
  await expect.poll(browsers).toEqual([]);

  const next = start();
  expect(await next.next()).toBe("open");
  next.child.kill("SIGTERM");
  await next.ended;
});

test("quitting during start-up leaves no browser process", async () => {
  const { child, ended } = start();
  await expect.poll(browsers).not.toEqual([]);
  child.kill("SIGTERM");
  expect(await ended).toEqual([0, null]);
  await expect.poll(browsers).toEqual([]);
});

test("relaunch starts a new instance after the exit", async () => {
  const mark = join(home, "mark");
  await start({}, mark).ended;
  await expect.poll(() => readFile(mark, "utf8")).toBe("started\nstarted\n");
  // Until the new instance has exited, the next test's program would hand over to it.
  await expect.poll(() => commandsWith(mark)).toEqual([]);
});

test.each([
  { copy: "a development copy", installed: false, listens: true },
  { copy: "an installed copy", installed: true, listens: false },
])("$copy opens the DevTools port on request: $listens", async ({ installed, listens }) => {
  const marker = join(application, "resources/installed");
  if (installed) await writeFile(marker, "");
  const { child, ended, next } = start({ ORBELLE_DEVTOOLS_PORT: "0" });
  try {
    expect(await next()).toBe("open");
    const commands = await browsers();
    expect(commands).not.toEqual([]);
    expect(commands.some((command) => command.includes("--remote-debugging-port"))).toBe(listens);
  } finally {
    child.kill("SIGTERM");
    await ended;
    await rm(marker, { force: true });
  }
  await expect.poll(browsers).toEqual([]);
});
