/*
 * Runs the project's install, build and packaging scripts in throwaway checkouts and judges them
 * by their output, their exit codes and the files they leave. Each test copies the real scripts
 * into a temporary folder and surrounds them with stubs: a shell script in place of npm, whose
 * folder comes first in PATH, or a tiny build script. The scripts are copied from relative paths,
 * so the tests need the repository root as their working directory.
 */
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";

/** Stands in for npm: fails while another one is installing, and finishes once the file `network` exists. */
const NPM = `#!/bin/sh
mkdir installing || { echo "two at once" >> log; exit 1; }
until [ -e network ]; do sleep 0.05; done
mkdir -p node_modules/esbuild
rmdir installing
echo installed >> log
`;

test("commands of one checkout install in turn, also after one of them was killed", async () => {
  const checkout = mkdtempSync(join(tmpdir(), "vistrel-install-"));
  onTestFinished(() => rmSync(checkout, { recursive: true }));
  mkdirSync(join(checkout, "bin"));
  cpSync("scripts/prepare.mjs", join(checkout, "scripts/prepare.mjs"));
  writeFileSync(join(checkout, "package-lock.json"), "{}");
  writeFileSync(join(checkout, "bin/npm"), NPM, { mode: 0o755 });

  // Starts reading stdout and listening for the exit at once, so that neither is missed if the
  // command ends before the test awaits it.
  const install = () => {
    const env = { PATH: `${join(checkout, "bin")}:${process.env.PATH}` };
    const child = spawn(process.execPath, [join(checkout, "scripts/prepare.mjs"), "packaging"], { env });
    return { child, output: text(child.stdout), exit: once(child, "exit") };
  };
  const killed = install();
  // The folder shows that npm has started; a kill before that would leave no running npm for the
  // others to meet.
  await expect.poll(() => existsSync(join(checkout, "installing"))).toBe(true);
  // SIGKILL cannot be handled, so the script gets no chance to clean up, and it hits this process
  // only, not the npm below it.
  killed.child.kill("SIGKILL");
  await killed.exit;

  // Its npm is still running.
  const others = [install(), install()];
  // Both must have spoken before the network appears, or the first npm could finish before they
  // meet it and nobody would have to wait.
  await Promise.all(others.map(({ child }) => once(child.stdout, "data")));
  writeFileSync(join(checkout, "network"), "");

  // Exit code and signal, as the exit event passes them.
  expect(await Promise.all(others.map(({ exit }) => exit))).toEqual([
    [0, null],
    [0, null],
  ]);
  for (const { output } of others) expect(await output).toMatch(/^Waiting for another Vistrel command/);
  // The killed command's npm, and one more, because nobody knows whether the first was complete.
  expect(readFileSync(join(checkout, "log"), "utf8")).toBe("installed\ninstalled\n");
});

test("a start repeats an incomplete build, and builds what has arrived since, whatever its date", () => {
  const checkout = mkdtempSync(join(tmpdir(), "vistrel-install-"));
  onTestFinished(() => rmSync(checkout, { recursive: true }));
  const files = {
    "package.json": '{ "type": "module" }',
    "package-lock.json": "{}",
    "node_modules/.installed-package-lock.json": "{}",
    "node_modules/esbuild/index.js": "exports.stop = () => {};",
    "packages/shell.ts": "",
    "src/main.ts": "",
    "scripts/build.mjs": `import { writeFileSync } from "node:fs";
      import { BUILT } from "./prepare.mjs";
      export function buildAll() { writeFileSync(BUILT, ""); console.log("built"); }`,
    "start.js": `import { installAndBuild } from "./scripts/install-and-build.mjs";
      await installAndBuild("packaging");`,
    // A power cut can leave empty files that look new.
    "dist/main.js": "",
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(checkout, name)), { recursive: true });
    writeFileSync(join(checkout, name), content);
  }
  for (const name of ["install-and-build.mjs", "prepare.mjs"])
    cpSync(join("scripts", name), join(checkout, "scripts", name));
  const start = () => execFileSync(process.execPath, [join(checkout, "start.js")], { encoding: "utf8" });

  // The first start has to build although dist/main.js already exists; the second must print
  // nothing, now that buildAll has written BUILT.
  expect([start(), start()]).toEqual(["built\n", ""]);
  // An archive of a release gives its files the date of the release.
  writeFileSync(join(checkout, "src/main.ts"), "update");
  // Sets the date to 1970, older than the finished build, so that comparing dates alone would miss
  // the update.
  utimesSync(join(checkout, "src/main.ts"), 0, 0);
  expect([start(), start()]).toEqual(["built\n", ""]);
});

test("packaging that fails keeps the copy that it would replace", async () => {
  const checkout = mkdtempSync(join(tmpdir(), "vistrel-install-"));
  onTestFinished(() => rmSync(checkout, { recursive: true }));
  cpSync("scripts", join(checkout, "scripts"), { recursive: true });
  writeFileSync(join(checkout, "package-lock.json"), "{}");
  const launcher = join(checkout, "build/vistrel/vistrel");
  mkdirSync(dirname(launcher), { recursive: true });
  // An empty file stands for the earlier copy; the test asks whether it survives, not what it
  // contains.
  writeFileSync(launcher, "");
  // Without a network, npm cannot install what an update needs.
  mkdirSync(join(checkout, "bin"));
  writeFileSync(join(checkout, "bin/npm"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });

  const env = { PATH: `${join(checkout, "bin")}:${process.env.PATH}` };
  // spawnSync reports a failing exit code in status, where execFileSync would throw.
  const { status } = spawnSync(process.execPath, [join(checkout, "scripts/package.mjs")], { env });
  expect(status).toBe(1);
  expect(existsSync(launcher)).toBe(true);
});
