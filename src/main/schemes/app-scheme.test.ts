import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createAppScheme } from "./app-scheme.ts";

const warn = vi.hoisted(() => vi.fn());
vi.mock("../foundation/app-logger.ts", async (original) => ({
  ...(await original<object>()),
  createLogger: () => ({ warn }),
}));

let root: string;
let session: string;
let respond: ReturnType<typeof createAppScheme>;

beforeAll(async () => {
  root = await realpath(await mkdtemp(join(tmpdir(), "vistrel-scheme-")));
  session = join(root, "session");
  await mkdir(join(root, "page/help"), { recursive: true });
  await mkdir(session);
  await mkdir(join(root, "calibrations"));
  await writeFile(join(root, "page/index.html"), "start");
  await writeFile(join(root, "page/help/index.html"), "help");
  await writeFile(join(root, "secret.jpg"), "secret");
  await writeFile(join(root, "calibrations/ruler.JPG"), "ruler");
  await writeFile(join(session, "a b+c.jpeg"), "photo");
  await writeFile(join(session, "take.mp4"), Array.from({ length: 100 }, (_, i) => i % 10).join(""));
  await writeFile(join(session, "empty.mov"), "");
  await writeFile(join(session, "foreign.html"), "foreign");
  await writeFile(join(session, "foreign.js"), "foreign");
  await symlink(join(root, "secret.jpg"), join(session, "link.jpg"));
  respond = createAppScheme({
    pageFolder: join(root, "page"),
    sessionFolder: () => session,
    imageOrigins: () => [],
    otherFolders: () => [join(root, "calibrations"), join(root, "missing")],
    userAgent: "test",
    fetch,
  });
});
afterAll(() => rm(root, { recursive: true }));

const ask = (path: string, init?: RequestInit) => respond(new Request(`orbelle://app${path}`, init));
const fileAddress = (route: string, name: string) => `${route}?path=${encodeURIComponent(join(root, name))}`;

test.each([
  ["/", "start", "text/html; charset=UTF-8"],
  ["/help?x=1", "help", "text/html; charset=UTF-8"],
  [() => fileAddress("/_capture_", "session/a b+c.jpeg"), "photo", "image/jpeg"],
  [() => fileAddress("/_file_/", "calibrations/ruler.JPG"), "ruler", "image/jpeg"],
])("%s is served", async (path, text, type) => {
  const response = await ask(typeof path === "string" ? path : path());
  expect([response.status, await response.text(), response.headers.get("content-type")]).toEqual([
    200,
    text,
    type,
  ]);
});

test("a thumbnail is served, or the original file if it cannot be decoded", async () => {
  const create = { width: 1600, height: 1200, channels: 3, background: "#d9a183" } as const;
  await sharp({ create }).jpeg().toFile(join(session, "large.jpeg"));
  const thumbnail = async (name: string) => {
    const response = await ask(`${fileAddress("/_file_", `session/${name}`)}&thumbnail`);
    return Buffer.from(await response.arrayBuffer());
  };
  expect(await sharp(await thumbnail("large.jpeg")).metadata()).toMatchObject({ width: 320, height: 240 });
  expect(String(await thumbnail("a b+c.jpeg"))).toBe("photo");
});

test.each([
  "/..%2fsecret.jpg",
  "/%2e%2e%2fsecret.jpg",
  "/.%2f",
  "/%",
  "/missing.js",
  "/_file_/secret.jpg",
  "/_capture_",
  "/_avatar_?url=https%3A%2F%2F%5B%3A%3Affff%3A127.0.0.1%5D%2F",
  () => fileAddress("/_file_", "session/foreign.html"),
  () => fileAddress("/_file_", "session/foreign.js"),
  () => fileAddress("/_file_", "secret.jpg"),
  () => fileAddress("/_file_", "session/link.jpg"),
  () => fileAddress("/_capture_", "session/link.jpg"),
  () => fileAddress("/_capture_", "session"),
  () => fileAddress("/_capture_", "calibrations/ruler.JPG"),
])("%s is not found, with every security header", async (path) => {
  const response = await ask(typeof path === "string" ? path : path());
  expect([response.status, await response.text()]).toEqual([404, "Not found"]);
  expect(Object.fromEntries(response.headers)).toEqual({
    "content-security-policy": expect.stringContaining("default-src 'self'; script-src 'self'; "),
    "cross-origin-opener-policy": "same-origin",
    "cross-origin-resource-policy": "same-origin",
    "cache-control": "no-store",
    "content-type": "text/plain; charset=UTF-8",
  });
});

test.each([
  [null, 200, null, 100],
  ["bytes=0-", 206, "bytes 0-99/100", 100],
  [" BYTES=10-19 ", 206, "bytes 10-19/100", 10],
  ["bytes=90-500", 206, "bytes 90-99/100", 10],
  ["bytes=-30", 206, "bytes 70-99/100", 30],
  ["bytes=-500", 206, "bytes 0-99/100", 100],
  ["bytes=-0", 416, "bytes */100", 0],
  ["bytes=100-", 416, "bytes */100", 0],
  ["bytes=5-2", 416, "bytes */100", 0],
  ["bytes=-", 416, "bytes */100", 0],
  ["bytes=0-1,4-5", 416, "bytes */100", 0],
  ["bytes=99999999999999999999-", 416, "bytes */100", 0],
])("a video request with the range %s", async (range, status, contentRange, length) => {
  const address = fileAddress("/_file_", "session/take.mp4");
  const headers: Record<string, string> = range === null ? {} : { range };
  const response = await ask(address, { headers });
  const body = await response.text();
  expect([response.status, response.headers.get("content-range"), body.length]).toEqual([
    status,
    contentRange,
    length,
  ]);
  if (length) expect(response.headers.get("content-length")).toBe(String(length));
  if (range === "bytes=90-500") expect(body).toBe("0123456789");

  const head = await ask(address, { headers, method: "HEAD" });
  expect([head.status, head.headers.get("content-length"), await head.text()]).toEqual([
    status,
    response.headers.get("content-length"),
    "",
  ]);
});

test("an empty video has no range", async () => {
  const address = fileAddress("/_file_", "session/empty.mov");
  expect((await ask(address)).status).toBe(200);
  expect((await ask(address, { headers: { range: "bytes=0-" } })).status).toBe(416);
});

test("a failed image request is logged without the signature of its URL", async () => {
  await ask(`/_image_?url=${encodeURIComponent("http://127.0.0.1/photo.jpg?signature=secret")}`);
  expect(warn).toHaveBeenLastCalledWith("App protocol request failed", {
    url: "orbelle://app/_image_?url=http%3A%2F%2F127.0.0.1%2Fphoto.jpg",
    error: "Unsupported image protocol",
  });
});
