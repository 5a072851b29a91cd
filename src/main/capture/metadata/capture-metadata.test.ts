/*
 * Checks the functions that clean capture metadata: finger and sector codes, capture UUIDs and
 * quality snapshots. They are called directly with plain values, without a camera or files, and
 * the current time is passed in.
 */
import { expect, test } from "vitest";
import type { CaptureRecord } from "../../../shared/contract/index.ts";
import {
  captureUploadIdempotencyHeaders,
  createCaptureUuid,
  ensureCaptureUuid,
  normalizeCaptureUuid,
} from "../../foundation/capture-uuid.ts";
import { normalizeFinger, normalizeSector } from "./capture-codes.ts";
import { normalizedTriggerQualityAssessment } from "./trigger-quality.ts";

test("codes are read in any case; unknown ones are NONE", () => {
  // L1 has the form of a code but is not in the list, so it ends as NONE like the number 3.
  expect([" r3 ", "L1", "NONE", 3, undefined].map(normalizeFinger)).toEqual([
    "R3",
    "NONE",
    "NONE",
    "NONE",
    "NONE",
  ]);
  expect([" abcd", "X", "d", null].map(normalizeSector)).toEqual(["ABCD", "NONE", "D", "NONE"]);
});

test("an upload carries the capture's UUID in double quotes", () => {
  const uuid = createCaptureUuid();
  expect(normalizeCaptureUuid(` ${uuid.toUpperCase()}`)).toBe(uuid);
  expect(captureUploadIdempotencyHeaders(uuid)).toEqual({ "idempotency-key": `"${uuid}"` });
  expect(() => captureUploadIdempotencyHeaders("invalid")).toThrow(
    "A valid capture UUID is required for image upload",
  );
});

test("a record keeps the UUID of its first upload", () => {
  const capture = { metadata: {} } as CaptureRecord;
  const { captureUuid } = ensureCaptureUuid(capture).metadata;
  expect(normalizeCaptureUuid(captureUuid)).toBe(captureUuid);
  // An existing UUID is kept and only brought to lower case; a new one here would make a repeated
  // upload look like another photo.
  capture.metadata.captureUuid = captureUuid!.toUpperCase();
  expect(ensureCaptureUuid(capture).metadata.captureUuid).toBe(captureUuid);
});

/**
 * A fixed time makes the age limits exact to the millisecond.
 */
const NOW = 1_784_721_600_000;

test("a quality snapshot is cleaned", () => {
  // An age of exactly 5000 ms still passes. The unknown label and the number given as text become
  // null, the repeated issue is kept once, the missing mode is filled in, and the extra field
  // disappears.
  const input = {
    timestampMs: NOW - 5000,
    qualityLevel: "WARN",
    displayQualityLabel: "NICE",
    issues: ["TOO_BLURRY", "unheard of", "TOO_BLURRY"],
    qualityIndex: "3",
    qualityIndexClamped: 0.5,
    secret: 1,
  };
  expect(normalizedTriggerQualityAssessment(input, NOW)).toEqual({
    timestampMs: NOW - 5000,
    mode: "issues",
    qualityLevel: "WARN",
    displayQualityLabel: null,
    issues: ["TOO_BLURRY"],
    qualityIndex: null,
    qualityIndexClamped: 0.5,
  });
});

// The first two rows lie 1 ms beyond the limit of 5000 ms, one on each side.
test.each([
  ["too old", { timestampMs: NOW - 5001, qualityLevel: "GOOD" }],
  ["too far ahead", { timestampMs: NOW + 5001, qualityLevel: "GOOD" }],
  ["without a time", { qualityLevel: "GOOD" }],
  ["with a level in lower case", { timestampMs: NOW, qualityLevel: "good" }],
  ["that is a text", "GOOD"],
])("a quality snapshot %s is dropped", (_, input) => {
  expect(normalizedTriggerQualityAssessment(input, NOW)).toBeNull();
});
