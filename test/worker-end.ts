// The runner ends its workers with a signal. What a failed test has started would go on beside the tests after it.
import { spawnSync } from "node:child_process";

process.once("SIGTERM", () => {
  spawnSync("pkill", ["-KILL", "-P", String(process.pid)]);
  process.exit();
});
