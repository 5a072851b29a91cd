import { join } from "node:path";
import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,packages,test}/**/*.test.ts"],
    // Threads and child processes run from dist/, as they do in the program.
    globalSetup: "./test/build.ts",
    // Many tests drive a browser, which takes several processors for itself.
    maxWorkers: "50%",
    setupFiles: "./test/worker-end.ts",
    // No test is measured by these: they end what hangs, and a busy machine takes its time.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    // What the program logs or saves under test stays out of the developer's own folders.
    env: { HOME: join(import.meta.dirname, "node_modules/.cache/home") },
    silent: "passed-only",
  },
});
