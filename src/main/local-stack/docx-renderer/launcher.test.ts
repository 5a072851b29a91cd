import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Shell } from "@vistrel/shell";
import { afterAll, expect, test } from "vitest";
import { Service } from "../../../../packages/shell/src/service.ts";
import { startDocxTemplateRenderer } from "./launcher.ts";

const folder = mkdtempSync(join(tmpdir(), "vistrel-renderer-"));
mkdirSync(join(folder, "dist/src"), { recursive: true });
writeFileSync(join(folder, "package.json"), '{"type":"module"}');
afterAll(() => rmSync(folder, { recursive: true }));

function startWithLibrary(source: string) {
  writeFileSync(join(folder, "dist/src/lib.js"), source);
  const shell = { startService: (file, options = {}) => new Service(file, options) } as Pick<
    Shell,
    "startService"
  >;
  return startDocxTemplateRenderer(shell, folder, "test");
}

test("the library's results become HTTP responses", async () => {
  const renderer = await startWithLibrary("export const createRenderer = () => async (result) => result;");
  const post = async (body: string, path = "/render") => {
    const response = await fetch(renderer.serviceURI + path, { method: "POST", body });
    return `${response.status} ${await response.text()}`;
  };
  try {
    expect(await post('{"status":"OK","data":"docx"}')).toBe("200 docx");
    expect(await post('{"status":"OK","resultURI":"u"}')).toBe('200 {"uri":"u"}');
    expect(await post('{"status":"BAD_REQUEST","messages":["m"]}')).toBe(
      '400 {"status":"BAD_REQUEST","messages":["m"]}',
    );
    expect(await post('{"status":"TIMEOUT"}')).toBe('504 {"status":"TIMEOUT"}');
    expect(await post("{")).toMatch(/^500 .*Internal server error/);
    expect(await post("{}", "/status")).toBe("404 ");
    const withoutSecret = new URL("/render", renderer.serviceURI);
    expect((await fetch(withoutSecret, { method: "POST", body: '{"status":"OK"}' })).status).toBe(404);
  } finally {
    await renderer.stop();
  }
  await expect(fetch(renderer.serviceURI)).rejects.toThrow();
});

test.each([
  ["export {};", /failed to start: .*does not export createRenderer/],
  ["process.exit(3);", /exited before becoming ready \(code 3\)/],
])("the library %s fails the start", async (source, message) => {
  await expect(startWithLibrary(source)).rejects.toThrow(message);
});
