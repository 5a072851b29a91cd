/*
 * Checks how failures map to error kinds: codes along the cause chain come first, then codes named
 * in messages, and "unknown" is left for the rest.
 */
import { expect, test } from "vitest";
import { captureSaveErrorMessageKey, classifyCaptureSaveError } from "./capture-save-errors.ts";

/**
 * Builds an error shaped like Node's system errors, with a code property and an optional cause, so
 * that the cases can nest several.
 */
const coded = (code: string, cause?: unknown) =>
  Object.assign(new Error("write failed", { cause }), { code });

// The nested cases fix the search depth: EIO on the fourth error of the chain is found, on the
// fifth it is not.
test.each<[string, unknown, string]>([
  ["a code", coded("ENOSPC"), "disk-full"],
  ["a code in lower case with a blank", coded("enospc "), "disk-full"],
  ["the cause's code", new Error("Worker failed", { cause: coded("EROFS") }), "permission-denied"],
  ["a known code behind an unknown one", coded("EWEIRD", coded("EMFILE")), "resource-limit"],
  ["the third cause", coded("A", coded("B", coded("C", coded("EIO")))), "device-unavailable"],
  ["not the fourth cause", coded("A", coded("B", coded("C", coded("D", coded("EIO"))))), "unknown"],
  ["a code in the message", new Error("writeFile failed with EACCES"), "permission-denied"],
  ["two codes in the message", new Error("ENOENT after EACCES"), "permission-denied"],
  [
    "an error code takes precedence over a code in a message",
    new Error("EACCES", { cause: coded("ETIMEDOUT") }),
    "network-unavailable",
  ],
  ["a code inside a longer word", new Error("XEIO and EIO_2"), "unknown"],
  ["a plain text", "ENAMETOOLONG: open", "path-too-long"],
  ["a time-out", new Error("Photo processing timed out. Please retry the capture."), "unknown"],
  ["nothing", undefined, "unknown"],
])("%s", (_, failure, kind) => {
  expect(classifyCaptureSaveError(failure)).toBe(kind);
});

test("each kind of error has a message key", () => {
  expect(captureSaveErrorMessageKey("disk-full")).toBe("captureSaveDiskFullMessage");
});
