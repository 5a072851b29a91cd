import { randomBytes, randomUUID } from "node:crypto";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { imageForm } from "../packages/api-server/test/client.ts";
import { ShellProxy } from "../packages/shell/src/proxy/proxy.ts";
import { fetchThrough } from "../src/main/foundation/network.ts";
import { startTestCloud } from "./cloud/index.ts";
import { figure, median, timed, title } from "./figures.ts";

const PHOTOS = 32;
const ROUNDS = 5;
/** As in the upload dialog. */
const CONCURRENCY = 3;

const folder = await mkdtemp(join(tmpdir(), "upload-bench-"));
const path = join(folder, "photo.jpeg");
const raw = { width: 1920, height: 1080, channels: 3 } as const;
const sensorNoise = randomBytes(raw.width * raw.height * raw.channels).map((value) => 100 + (value % 16));
const jpeg = await sharp(sensorNoise, { raw }).jpeg({ quality: 98 }).toBuffer();
await writeFile(path, jpeg);

const cloud = await startTestCloud();
const network = new ShellProxy();
await network.start();
fetchThrough(network);
const client = await cloud.client("eva", cloud.api.url);

async function uploadWithClient(submissionId: string): Promise<void> {
  const metadata = { finger: "L2", fingerSector: "A", captureUuid: randomUUID() } as const;
  await client.submissions.uploadSubmissionImage(
    { submissionId },
    { id: "1", path, fileName: "a.jpeg", metadata },
  );
}

async function uploadWithFetch(submissionId: string): Promise<void> {
  const response = await fetch(`${cloud.api.url}submissions/${submissionId}/images/L2/quadrant/A`, {
    method: "POST",
    headers: { authorization: `Bearer ${client.getSessionToken()}`, "idempotency-key": `"${randomUUID()}"` },
    body: imageForm(await readFile(path)),
  });
  const body = await response.text();
  if (!response.ok) throw new Error(body);
}

async function timeSession(upload: (submissionId: string) => Promise<void>): Promise<number> {
  const { submissionId } = await client.submissions.createSubmission({ name: "Benchmark" });
  let left = PHOTOS;
  const worker = async () => {
    while (left-- > 0) await upload(submissionId);
  };
  return timed(() => Promise.all(Array.from({ length: CONCURRENCY }, worker)));
}

try {
  const [own, plain]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    plain.push(await timeSession(uploadWithFetch));
    own.push(await timeSession(uploadWithClient));
  }
  title(
    `Uploading ${PHOTOS} photos of 1080p, ${(jpeg.length / 1e6).toFixed(1)} MB each (median of ${ROUNDS})`,
  );
  const baseline = median(plain);
  figure(
    "cloud client",
    median(own),
    "ms",
    `at most twice plain fetch's ${baseline.toFixed(0)}`,
    2 * baseline,
  );
} finally {
  network.stop();
  await cloud.stop();
  await rm(folder, { recursive: true });
}
