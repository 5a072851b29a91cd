// The server process. The first line of standard input is the configuration. The line "shutdown" stops the server, and
// so does the end of the input, so that the server never outlives its parent.
import { join } from "node:path";
import { createInterface } from "node:readline";
import { parseConfig } from "./config.ts";
import { startServer } from "./server.ts";

// Ctrl+C in a terminal reaches the whole process group, but the parent decides the order of stopping.
process.on("SIGINT", () => {});

const lines = createInterface({ input: process.stdin })[Symbol.asyncIterator]();
try {
  const config = parseConfig((await lines.next()).value ?? "");
  const stop = await startServer(config, join(import.meta.dirname, "migrations"));
  for await (const line of lines) if (line === "shutdown") break;
  await stop();
  process.exit(0);
} catch (error) {
  console.error(error instanceof Error ? error.stack : error);
  process.exit(1);
}
