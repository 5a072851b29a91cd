import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,packages,test}/**/*.test.ts"],
    // Threads and child processes run from dist/, as they do in the program.
    globalSetup: "./test/build.ts",
    testTimeout: 20_000,
  },
});
