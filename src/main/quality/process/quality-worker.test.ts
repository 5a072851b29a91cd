/*
 * Drives a QualityWorker through its message interface, with small ONNX models written to a
 * temporary folder, and compares the replies it posts. The models ignore the picture, so each
 * expected assessment follows from chosen probabilities alone; the pixel arithmetic is checked
 * separately by calling the preprocessing directly. Every worker test goes through one helper that
 * sends init, noise, frames and close in a burst, which also exercises the request queue.
 */
import { createCipheriv, randomBytes } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Graph } from "@vistrel/quality-models";
import { afterAll, afterEach, expect, test, vi } from "vitest";
import type { QualityFrame, QualityProcessReply } from "../protocol.ts";
import { LEVEL_LABELS, PROBLEMS_LABELS, type Probabilities } from "./assessment.ts";
import { preprocessFrame } from "./preprocess.ts";
import { QualityWorker } from "./quality-worker.ts";

const folder = mkdtempSync(join(tmpdir(), "quality-"));
afterAll(() => rmSync(folder, { recursive: true }));
// A key stubbed in one test must not reach the next one.
afterEach(() => vi.unstubAllEnvs());

function file(name: string, bytes: Uint8Array): string {
  writeFileSync(join(folder, name), bytes);
  return join(folder, name);
}

/** A model that ignores its input and gives these probabilities. */
function constantModel(probabilities: number[]): Uint8Array {
  const graph = new Graph();
  const shape = [1, probabilities.length];
  // The inverse of the sigmoid: 0.8 becomes ln 4, about 1.386, and a sigmoid turns that back into
  // 0.8. Values of exactly 0 or 1 would give infinite logits.
  const logits = probabilities.map((p) => Math.log(p / (1 - p)));
  const output = { name: graph.node("Identity", [graph.constant(logits, shape)]), shape };
  return graph.serialize({
    producer: "test",
    name: "test",
    input: { name: "input", shape: [1, 3, 224, 224] },
    output,
  });
}

/**
 * Puts the values in label order, since a model output is matched to its label by position. A
 * label without a value gets 0.1, which counts in the expected indexes below.
 */
const modelOf = (labels: readonly (keyof Probabilities)[], values: Probabilities) =>
  constantModel(labels.map((label) => values[label] ?? 0.1));
/**
 * Two pixels of three bytes make a row of 6 without padding, and two rows make 12 bytes, so this
 * frame just passes the size checks.
 */
const FRAME: QualityFrame = {
  width: 2,
  height: 2,
  bytesPerRow: 6,
  pixelFormat: "rgb",
  data: new Uint8Array(12),
};

/** Sends the requests without waiting in between, as the main process may. */
async function run(problemsModelPath: string, levelModelPath = "", frames = [FRAME]) {
  const replies: QualityProcessReply[] = [];
  const worker = new QualityWorker({ post: (reply) => replies.push(reply), exit() {} });
  void worker.handle({ type: "init", problemsModelPath, levelModelPath });
  // The first two are not records and the third matches no request type. None may produce a reply,
  // otherwise the expected reply lists would no longer match in length.
  for (const noise of [null, "text", { type: "unknown" }]) void worker.handle(noise);
  for (const frame of frames) void worker.handle({ type: "infer", id: 7, sessionId: 3, frame });
  // Each call returns the new end of the queue, so waiting for close also waits for everything
  // sent before it.
  await worker.handle({ type: "close" });
  return replies;
}

test("a frame is scaled bilinearly into the top left corner, with float32 rounding at every step", () => {
  const rgb = [0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120, 130, 140, 250, 240, 230];
  // The scale is 4/3, so 3 x 2 pixels become 4 x 3 and the fourth row stays black. The second
  // column samples position 1.5 * 0.75 - 0.5 = 0.625, so its red is 0 * 0.375 + 30 * 0.625 =
  // 18.75, rounded to 19.
  const resized = [
    [0, 10, 20, 19, 29, 39, 41, 51, 61, 60, 70, 80],
    [45, 55, 65, 64, 74, 84, 105, 111, 118, 155, 155, 155],
    [90, 100, 110, 109, 119, 129, 169, 171, 174, 250, 240, 230],
    [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0],
  ].flat();
  const f = Math.fround;
  const expected = [0, 1, 2].flatMap((channel) =>
    resized
      .filter((_, i) => i % 3 === channel)
      .map((value) =>
        f(f(f(value / 255) - f([0.485, 0.456, 0.406][channel]!)) / f([0.229, 0.224, 0.225][channel]!)),
      ),
  );
  const input = preprocessFrame(Uint8Array.from(rgb), 3, 2, 9, 4, 3, false);
  expect([...input]).toEqual(expected);
  // The last value of each plane lies in the black row. Black is normalized as well, so it is not
  // zero: in the first plane it is -0.485 / 0.229, about -2.118.
  expect([input[15], input[31], input[47]]).toEqual([
    -2.1179039478302, -2.0357141494750977, -1.804444432258606,
  ]);

  // The same pixels in reversed channel order, with a fourth byte of 99 and two padding bytes per
  // row: 3 * 4 + 2 = 14. The result stays equal only if the fourth byte and the padding are
  // ignored.
  const bgraRow = (at: number) => [
    ...[0, 3, 6].flatMap((i) => [...rgb.slice(at + i, at + i + 3).reverse(), 99]),
    1,
    1,
  ];
  expect(preprocessFrame(Uint8Array.from([...bgraRow(0), ...bgraRow(9)]), 3, 2, 14, 4, 4, true)).toEqual(
    input,
  );
});

/**
 * The four doubts add up to 1.1, and the two problem labels left at 0.1 bring the sum to 1.3. Its
 * mean over six labels is subtracted from the quality: 0.8 - 1.3 / 6, about 0.583.
 */
const SOME_DOUBT = {
  QUALITY: 0.8,
  TOO_MANY_REFLECTIONS: 0.2,
  TOO_BLURRY: 0.3,
  INCORRECT_PLACEMENT: 0.4,
  INVALID: 0.2,
};
// Each row holds a name, the outputs of both models, the expected raw index and part of the
// assessment. Where the level model must be skipped, its file still exists and holds a contrary
// QUALITY, 0.01 or 0.99, so that consulting it would shift the index.
test.each<[string, Probabilities, Probabilities | null, number, object]>([
  [
    "the level model replaces the quality",
    SOME_DOUBT,
    { LOW_QUALITY: 0.6, QUALITY: 0.4 },
    0.52 - 1.3 / 6,
    { mode: "quality", qualityLevel: "BAD", displayQualityLabel: "LOW_QUALITY", issues: [] },
  ],
  [
    "the level model is optional",
    SOME_DOUBT,
    null,
    0.8 - 1.3 / 6,
    { qualityLevel: "GOOD", displayQualityLabel: "HIGH_QUALITY" },
  ],
  [
    "an index between the thresholds is medium",
    { QUALITY: 0.5 },
    null,
    0.4,
    { qualityLevel: "WARN", displayQualityLabel: "MEDIUM_QUALITY" },
  ],
  [
    "an issue skips the level model",
    { QUALITY: 0.9, LOW_MAGNIFICATION: 0.93, INVALID: 0.31, TOO_DARK: 0.86, TOO_BLURRY: 0.84 },
    { QUALITY: 0.01 },
    0.9 - 3.14 / 6,
    { mode: "issues", issues: ["TOO_DARK", "INVALID", "LOW_MAGNIFICATION"], displayQualityLabel: "QUALITY" },
  ],
  [
    "a negative index skips the level model",
    { QUALITY: 0.05 },
    { QUALITY: 0.99 },
    -0.05,
    { qualityLevel: "BAD", displayQualityLabel: "LOW_QUALITY", qualityIndexClamped: 0 },
  ],
])("%s", async (_, problems, level, index, assessment) => {
  const replies = await run(
    file("problems.onnx", modelOf(PROBLEMS_LABELS, problems)),
    level ? file("level.onnx", modelOf(LEVEL_LABELS, level)) : "",
  );
  expect(replies).toMatchObject([
    { type: "init", ok: true, enabled: true, reason: "" },
    { id: 7, sessionId: 3, ok: true, payload: { ...assessment, qualityIndex: expect.closeTo(index, 5) } },
  ]);
});

test("a bad frame or a model with other outputs fails that inference only", async () => {
  // The first frame declares 5 bytes for a row that needs 6, and the second is one byte short of
  // 12. The third is valid and gets as far as the model, whose five outputs do not fit the seven
  // labels.
  const frames = [{ ...FRAME, bytesPerRow: 5 }, { ...FRAME, data: new Uint8Array(11) }, FRAME];
  expect(await run(file("five.onnx", constantModel([0.1, 0.1, 0.1, 0.1, 0.1])), "", frames)).toMatchObject([
    { ok: true },
    { ok: false, error: "Invalid frame dimensions for quality inference" },
    { ok: false, error: "Frame buffer is smaller than declared dimensions" },
    { ok: false, error: "Quality model output mismatch (labels=7, out=5)" },
  ]);
});

const KEY = randomBytes(16);
const PLAIN = modelOf(PROBLEMS_LABELS, {});
/**
 * The container is a 4-byte mark, a 12-byte IV, the ciphertext and a 16-byte tag. Cutting it at 16
 * bytes leaves no tag, and at 32 bytes leaves no room for ciphertext between IV and tag.
 */
const SEALED = (() => {
  const iv = randomBytes(12);
  const cipher = createCipheriv("aes-128-gcm", KEY, iv);
  return Buffer.concat([Buffer.from("OQE1"), iv, cipher.update(PLAIN), cipher.final(), cipher.getAuthTag()]);
})();

test("an encrypted model opens with the configured key", async () => {
  // The file name ends in upper case, so this also checks that the extension is recognized
  // regardless of case.
  vi.stubEnv("ORBELLE_MODEL_ENCRYPTION_KEY_HEX", KEY.toString("hex"));
  expect(await run(file("model.ENC", SEALED))).toMatchObject([{ ok: true }, { ok: true }]);
});

// The paths are functions because four rows write to the same a.enc: each must write its own bytes
// just before its run. The row with two paths has a good problems model, which shows that a broken
// level model fails the whole initialization.
test.each<[reason: string, paths: () => [string, string?], key?: string]>([
  ["Problems model path not provided", () => [""]],
  ["Problems model not found: ", () => [join(folder, "missing.onnx")]],
  ["Encrypted model is too short: ", () => [file("a.enc", SEALED.subarray(0, 16))]],
  ["Encrypted model ciphertext is too short: ", () => [file("a.enc", SEALED.subarray(0, 32))]],
  ["Encrypted model has invalid header: ", () => [file("a.onnx", PLAIN), file("level.enc", PLAIN)]],
  ["needs its key", () => [file("a.enc", SEALED)]],
  ["unable to authenticate data", () => [file("a.enc", SEALED)], "00".repeat(16)],
])("initialization fails with '%s', and so does every inference", async (reason, paths, key = "") => {
  vi.stubEnv("ORBELLE_MODEL_ENCRYPTION_KEY_HEX", key);
  expect(await run(...paths())).toMatchObject([
    { ok: false, enabled: false, reason: expect.stringContaining(reason) },
    { ok: false, error: expect.stringContaining(reason) },
  ]);
});
