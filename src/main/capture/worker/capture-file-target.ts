/*
 * Finds a name that does not exist yet in a folder by trying candidates in order, from the
 * requested name to numbered variants. The candidates come from a generator, so no further names
 * are built once one is free.
 */
import { existsSync } from "node:fs";
import { extname, join } from "node:path";

const MAX_NUMBERED_NAMES = 9999;

interface CaptureFileTarget {
  fileName: string;
  targetPath: string;
}

/** A name that is free in the folder: a second photo in the same second carries the start of its UUID. */
export function uniqueCaptureTarget(
  folder: string,
  requestedName: string,
  captureUuid: string | undefined,
  exists: (path: string) => boolean = existsSync,
): CaptureFileTarget {
  for (const fileName of candidateNames(requestedName, captureUuid)) {
    const targetPath = join(folder, fileName);
    if (!exists(targetPath)) return { fileName, targetPath };
  }
  throw new Error("Could not allocate a unique capture filename");
}

function* candidateNames(requestedName: string, captureUuid = ""): Generator<string> {
  yield requestedName;
  const extension = extname(requestedName);
  // Without an extension this keeps the whole name, where slice(0, -0) would leave nothing.
  const stem = requestedName.slice(0, requestedName.length - extension.length);
  // 12345678-1234-... gives 12345678; a UUID without hexadecimal digits gives "capture".
  const suffix = captureUuid.replace(/[^0-9a-f]/gi, "").slice(0, 8) || "capture";
  const marked = `${stem}_${suffix}`;
  const ending = extension || ".jpeg";
  yield marked + ending;
  for (let n = 1; n <= MAX_NUMBERED_NAMES; n++) yield `${marked}_${n}${ending}`;
}
