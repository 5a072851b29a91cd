// npm test: installs missing dependencies, then runs the tests; arguments go to the test runner.
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { install, root } from "./prepare.mjs";

await install("tests");
const runner = join(root, "node_modules/vitest/vitest.mjs");
const { status } = spawnSync(process.execPath, [runner, "run", ...process.argv.slice(2)], {
  cwd: root,
  stdio: "inherit",
});
process.exit(status ?? 1);
