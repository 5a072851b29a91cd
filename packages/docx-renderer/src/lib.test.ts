/*
 * Renders documents end to end against a local HTTP server that delivers a photo, redirects,
 * answers 404 or never answers. The tests check either the XML and media inside the finished DOCX
 * or the status of a failure. The server has to listen before the tests are declared, because its
 * port is part of the image addresses.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import JSZip from "jszip";
import sharp from "sharp";
import { afterAll, expect, test } from "vitest";
import { createRenderer } from "./lib.ts";
import { buildDocx } from "./template.ts";

const photo = await sharp({ create: { width: 2400, height: 1200, channels: 3, background: "red" } })
  .jpeg()
  .toBuffer();
/**
 * "/hang" matches no branch, so its request stays open without an answer.
 */
const server = createServer(({ url }, response) => {
  if (url === "/photo") response.end(photo);
  else if (url === "/redirect") response.writeHead(302, { Location: "/photo" }).end();
  else if (url !== "/hang") response.writeHead(404).end();
});
// Port 0 lets the system pick a free port, which is known only once the server listens.
await once(server.listen(0, "127.0.0.1"), "listening");
// Closing alone would wait for connections that are still open, such as the one to "/hang".
afterAll(() => void server.close().closeAllConnections());
const { port } = server.address() as AddressInfo;
const origin = `http://127.0.0.1:${port}`;

const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
/**
 * The loop opens in the first cell and closes in the last, so the whole table row is repeated for
 * each item.
 */
const row = `<w:tr><w:tc>${paragraph("{#rows}{label}")}</w:tc><w:tc>${paragraph("{photo}{/rows}")}</w:tc></w:tr>`;
const template = (await buildDocx(`${paragraph("{name}")}<w:tbl>${row}</w:tbl>`)).toString("base64");
const image = (uri: string) => ({
  _type: "image",
  uri,
  maxWidth: 200,
  maxHeight: 200,
  altText: 'L2 "A"<&>',
});
const config = { allowedURIPrefixesToLoad: ["http://127.0.0.1:"] };
const render = createRenderer(config);

test("a report has clean texts, one row per item, and scaled photos in their own aspect ratio", async () => {
  const rows = ["L2", "R5"].map((label) => ({ label, photo: image(`${origin}/photo`) }));
  // The two control characters and the unpaired surrogate must disappear, while the emoji, a valid
  // pair, stays.
  const result = await render({ template, data: { name: "Žofia\u0000\u000b <&> \ud800🙂", rows } });
  if (result.status !== "OK") throw new Error(result.messages[0]);
  const docx = await JSZip.loadAsync(result.data);
  const xml = await docx.file("word/document.xml")!.async("text");
  expect(xml).toContain("Žofia &lt;&amp;&gt; 🙂");
  expect(xml).toContain('descr="L2 A"');
  expect(xml.match(/<w:tr>/g)).toHaveLength(2);
  // 200 × 100 pixels, in English Metric Units.
  expect(xml.match(/<wp:extent cx="1905000" cy="952500"/g)).toHaveLength(2);
  const embedded = await docx.file(/^word\/media\//)[0]!.async("nodebuffer");
  // The 2400 × 1200 photo is embedded with three pixels for each one displayed: 200 × 3 = 600.
  expect(await sharp(embedded).metadata()).toMatchObject({ width: 600, height: 300 });
});

test.each([
  [
    "another host behind an allowed prefix",
    image(`http://127.0.0.1:@localhost:${port}/photo`),
    "BAD_REQUEST",
  ],
  ["a file", image("file:///etc/hostname"), "BAD_REQUEST"],
  ["raw XML", { _type: "rawXml", xml: "<w:p/>" }, "BAD_REQUEST"],
  ["a redirect", image(`${origin}/redirect`), "ERROR"],
  ["a missing photo", image(`${origin}/missing`), "ERROR"],
])("%s fails the report", async (_name, photo, status) => {
  expect(await render({ template, data: { rows: [{ photo }] } })).toMatchObject({ status });
});

test("a broken template is a bad request, and a photo that never arrives is a timeout", async () => {
  const unclosed = (await buildDocx(paragraph("{#rows}"))).toString("base64");
  // In turn: bytes that are no ZIP file, a loop without an end, and a request without a template.
  for (const template of ["AAAA", unclosed, undefined]) {
    expect(await render({ template, data: {} })).toMatchObject({ status: "BAD_REQUEST" });
  }
  const impatient = createRenderer({ ...config, timeoutMs: 50 });
  const data = { rows: [{ photo: image(`${origin}/hang`) }] };
  expect(await impatient({ template, data })).toMatchObject({ status: "TIMEOUT" });
});
