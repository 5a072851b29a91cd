// A local API server as somebody else would write it: it follows the contract, but has tables, file names and sessions
// of its own, sends no optional header, and refuses configuration fields that it does not know.
import { randomUUID } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import pg from "pg";

const FIELDS =
  "port bindAddress databaseJdbcUrl apiBaseURI docxTemplateRenderingServiceURI filesPath runFlywayMigrationsOnStartup expectedFlywayVersion localMode objectStorageConfig";

const lines = createInterface({ input: process.stdin })[Symbol.asyncIterator]();
const config = JSON.parse((await lines.next()).value);
const unknown = Object.keys(config).filter((field) => !FIELDS.split(" ").includes(field));
if (unknown.length) throw new Error(`Unrecognized field ${unknown}`);

const database = new pg.Pool({ connectionString: config.databaseJdbcUrl.replace("jdbc:", "") });
const rows = async (sql, ...values) => (await database.query(sql, values)).rows;
await rows(`
  CREATE TABLE IF NOT EXISTS session_key (token text, email text);
  CREATE TABLE IF NOT EXISTS submissions (id text, name text);
  CREATE TABLE IF NOT EXISTS images (id text, submission_id text, image_type text, quadrant text);
  CREATE OR REPLACE FUNCTION count_images(text) RETURNS bigint LANGUAGE sql
    AS 'SELECT count(*) FROM images WHERE submission_id = $1'`);

const { otherFilesPresignedDownloadBaseURI: downloadUrl } = config.objectStorageConfig;
const fileOf = (id) => join(config.filesPath, "photos", `${id}.jpeg`);
const urlOf = (id) => `${downloadUrl}?id=${id}`;

async function addImage(request, submissionId, imageType, quadrant) {
  const form = await new Response(request, { headers: request.headers }).formData();
  const imageId = randomUUID();
  await mkdir(dirname(fileOf(imageId)), { recursive: true });
  await writeFile(fileOf(imageId), Buffer.from(await form.get("image").arrayBuffer()));
  await rows("INSERT INTO images VALUES ($1, $2, $3, $4)", imageId, submissionId, imageType, quadrant);
  return { imageId, imageType, quadrant, url: urlOf(imageId) };
}

async function answer(request, url) {
  const [resource, submissionId, images, imageType, , quadrant] = url.pathname.slice(1).split("/");
  const isPost = request.method === "POST";
  if (url.pathname === "/auth/session") return { status: "UP" };
  if (url.pathname === "/auth/local/setup")
    return { setupRequired: (await rows("SELECT FROM session_key")).length === 0 };
  if (url.pathname === "/auth/local/setup/first-user") {
    const { email } = await new Response(request).json();
    const token = randomUUID();
    await rows("INSERT INTO session_key VALUES ($1, $2)", token, email);
    return { email, token };
  }
  // The lists of organisations, patients and projects are empty.
  if (resource !== "submissions") return [];
  const token = request.headers.authorization?.replace("Bearer ", "");
  const [session] = await rows("SELECT FROM session_key WHERE token = $1", token);
  if (!session) throw new Error("Not signed in");
  if (isPost && images) return addImage(request, submissionId, imageType, quadrant);
  if (isPost) {
    const id = randomUUID();
    await rows("INSERT INTO submissions VALUES ($1, $2)", id, (await new Response(request).json()).name);
    return { id };
  }
  const stored = await rows("SELECT * FROM images WHERE submission_id = $1", submissionId);
  if (images) return Object.fromEntries(stored.map(({ id }) => [id, { url: urlOf(id) }]));
  const [submission] = await rows("SELECT *, count_images(id) FROM submissions WHERE id = $1", submissionId);
  return {
    ...submission,
    images: stored.map((image) => ({ ...image, imageType: image.image_type, url: urlOf(image.id) })),
  };
}

createServer(async (request, response) => {
  const url = new URL(request.url, "http://localhost");
  try {
    if (url.href.includes("/download/"))
      return response
        .setHeader("content-type", "image/jpeg")
        .end(await readFile(fileOf(url.searchParams.get("id"))));
    const body = await answer(request, url);
    if (body.token) response.setHeader("set-cookie", `_orbelle_session=${body.token}; Path=/; HttpOnly`);
    response.setHeader("content-type", "application/json").end(JSON.stringify(body));
  } catch (error) {
    console.error(error);
    response.writeHead(500).end();
  }
}).listen(config.port, config.bindAddress);

for await (const line of lines) if (line === "shutdown") process.exit();
