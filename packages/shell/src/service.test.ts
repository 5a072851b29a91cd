import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Service } from "./service.ts";

let folder: string;
let file: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "service-"));
  file = join(folder, "adder.mjs");
  const contents = `import { connectToMain } from "./service-child.ts";
    const main = connectToMain();
    main.onMessage((numbers) => {
      if (!numbers) throw new Error("No numbers");
      main.post({ sum: numbers.reduce((sum, number) => sum + number), own: numbers });
    });
    console.log("ready", process.argv[2]);`;
  const resolveDir = fileURLToPath(new URL(".", import.meta.url));
  await build({
    stdin: { contents, resolveDir },
    outfile: file,
    bundle: true,
    platform: "node",
    format: "esm",
  });
});
afterAll(() => rm(folder, { recursive: true }));

test("a service runs in a child process, and its failure is reported", async () => {
  const service = new Service(file, { args: ["now"] });
  service.post(new Float32Array([1.5, 2]));
  expect(await once(service, "message")).toEqual([{ sum: 3.5, own: new Float32Array([1.5, 2]) }]);
  expect(String(await once(service.stdout, "data"))).toBe("ready now\n");
  service.stderr.resume();
  service.post(null);
  expect(await once(service, "exit")).toEqual([1]);
  // Posting to a service that has exited must not throw.
  service.post(new Float32Array(1));
});
