import { join } from "node:path";
import { defineConfig } from "vitest/config";
import { PATIENCE_MS } from "./test/patience.ts";

export default defineConfig({
  test: {
    include: ["{src,packages,test}/**/*.test.ts"],
    // Threads and child processes run from dist/, as they do in the program.
    globalSetup: "./test/build.ts",
    // Many tests drive a browser, which takes several processors for itself.
    maxWorkers: "50%",
    setupFiles: "./test/worker-end.ts",
    // Longer than a single wait, whose failure names the state that was not reached.
    testTimeout: 4 * PATIENCE_MS,
    hookTimeout: 4 * PATIENCE_MS,
    expect: { poll: { timeout: PATIENCE_MS } },
    // What the program logs or saves under test stays out of the developer's own folders.
    env: { HOME: join(import.meta.dirname, "node_modules/.cache/home") },
    silent: "passed-only",
  },
});
