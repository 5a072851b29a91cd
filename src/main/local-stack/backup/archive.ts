// Reads and writes gzip-compressed tar archives as streams. Compression runs in Node.js's thread pool: the tar
// library's own gzip support is synchronous and would stall the live picture.
import { once } from "node:events";
import { createReadStream, createWriteStream, type Stats } from "node:fs";
import { open, readdir, rename, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { createGunzip, createGzip } from "node:zlib";
import { Header, Parser, Pax, type ReadEntry, Unpack } from "tar";
import { flushFolderSync } from "../../foundation/atomic-file.ts";
import { ExpectedUserError } from "../../foundation/expected-user-error.ts";
import { errorCode } from "../utils.ts";

const BLOCK_BYTES = 512;
const CHUNK_BYTES = 256 * 1024;
const PRIVATE_FILE = 0o600;
const PRIVATE_FOLDER = 0o700;
const PARALLEL_FLUSHES = 16;

/** The file is truncated, corrupted or no archive at all. */
export class DamagedArchiveError extends ExpectedUserError {}

export function isSafeArchiveEntryName(name: string): boolean {
  const path = name.trim().replaceAll("\\", "/");
  return path !== "" && !/^([a-z]:)?\//i.test(path) && !path.split("/").includes("..");
}

export const partialArchivePath = (destination: string) => `${destination}.partial`;

/**
 * Archives files and folders under the given entry names. An existing archive is replaced only by a complete one, and
 * only if `verify` does not fail.
 */
export async function writeArchive(
  destination: string,
  sources: Record<string, string>,
  verify: () => Promise<void>,
): Promise<void> {
  async function* blocks() {
    for (const [name, path] of Object.entries(sources)) yield* entryBlocks(`./${name}`, path);
    yield Buffer.alloc(2 * BLOCK_BYTES);
  }
  const partial = partialArchivePath(destination);
  try {
    await rm(partial, { force: true });
    await pipeline(
      blocks,
      // Photos do not compress, so a higher level would only take longer.
      createGzip({ level: 1, chunkSize: CHUNK_BYTES }),
      createWriteStream(partial, { flags: "wx", mode: PRIVATE_FILE, flush: true }),
    );
    await verify();
    await rename(partial, destination);
    flushFolderSync(dirname(destination));
  } finally {
    await rm(partial, { force: true });
  }
}

/** Unlike the library's packer, this skips a file that the running API deletes, and never writes a link. */
async function* entryBlocks(name: string, path: string): AsyncGenerator<Buffer> {
  const stats = await stat(path).catch(ignoreMissing);
  if (!stats) return;
  if (stats.isDirectory()) {
    yield* headerBlocks(`${name}/`, stats);
    const children = (await readdir(path).catch(ignoreMissing)) ?? [];
    for (const child of children) yield* entryBlocks(`${name}/${child}`, join(path, child));
    return;
  }
  const file = stats.isFile() && (await open(path).catch(ignoreMissing));
  if (!file) return;
  try {
    // The API may have replaced the file since `stat`.
    const opened = await file.stat();
    yield* headerBlocks(name, opened);
    for (let remaining = opened.size; remaining > 0; ) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(Math.min(remaining, CHUNK_BYTES)));
      if (bytesRead === 0) throw new Error(`File changed during the backup: ${path}`);
      remaining -= bytesRead;
      yield buffer.subarray(0, bytesRead);
    }
    if (opened.size % BLOCK_BYTES) yield Buffer.alloc(BLOCK_BYTES - (opened.size % BLOCK_BYTES));
  } finally {
    await file.close();
  }
}

function* headerBlocks(path: string, stats: Stats): Generator<Buffer> {
  const header = stats.isDirectory()
    ? new Header({ path, type: "Directory", mode: PRIVATE_FOLDER, size: 0, mtime: stats.mtime })
    : new Header({ path, type: "File", mode: PRIVATE_FILE, size: stats.size, mtime: stats.mtime });
  const needsExtendedHeader = header.encode();
  if (needsExtendedHeader) yield new Pax({ path, size: header.size }).encode();
  yield header.block!;
}

function ignoreMissing(error: unknown): undefined {
  if (errorCode(error) !== "ENOENT") throw error;
}

function refusalOf({ path, type }: ReadEntry): string | undefined {
  if (!isSafeArchiveEntryName(path)) return `Backup archive contains an unsafe path: ${path}`;
  if (!["File", "OldFile", "Directory"].includes(type)) {
    return `Backup archive contains an entry that is neither a file nor a folder: ${path}`;
  }
  return undefined;
}

/** Reads the whole archive and checks its checksum and its entries. Resolves to the size of its content. */
export async function verifyArchive(archive: string): Promise<number> {
  let bytes = 0;
  let refusal: string | undefined;
  const inspect = (entry: ReadEntry) => {
    bytes += entry.size;
    refusal ??= refusalOf(entry);
    entry.resume();
  };
  try {
    await readInto(new Parser({ onReadEntry: inspect }).on("ignoredEntry", inspect), archive);
  } catch (error) {
    if (!/^(Z|TAR)_/.test(errorCode(error) ?? "")) throw error;
    throw new DamagedArchiveError(`Backup archive is damaged: ${(error as Error).message}`);
  }
  if (refusal) throw new ExpectedUserError(refusal);
  return bytes;
}

/** Extracts into an existing folder, with private permissions, and flushes everything to disk. */
export async function extractArchive(archive: string, folder: string): Promise<void> {
  const filter = (_path: string, candidate: unknown) => {
    const entry = candidate as ReadEntry;
    entry.mode = entry.type === "Directory" ? PRIVATE_FOLDER : PRIVATE_FILE;
    return !refusalOf(entry);
  };
  await readInto(new Unpack({ cwd: folder, preserveOwner: false, filter }), archive);
  await flushTree(folder);
}

/** Reports a failed entry only at the end, so that no write is still pending when the caller cleans up. */
async function readInto(parser: Parser, archive: string): Promise<void> {
  let failure: Error | undefined;
  parser.on("warn", (code: string, message: string) => {
    failure ??= Object.assign(new Error(message), { code });
  });
  const finished = once(parser, "close");
  await Promise.all([
    finished,
    pipeline(
      createReadStream(archive, { highWaterMark: CHUNK_BYTES }),
      createGunzip({ chunkSize: CHUNK_BYTES }),
      async (chunks: AsyncIterable<Buffer>) => {
        for await (const chunk of chunks) {
          if (!parser.write(chunk)) await once(parser, "drain");
        }
        parser.end();
      },
    ),
  ]);
  if (failure) throw failure;
}

async function flushTree(folder: string): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries
    // Windows cannot open a folder, and journals its entries by itself.
    .filter((entry) => entry.isFile() || process.platform !== "win32")
    .map((entry) => ({ path: join(entry.parentPath, entry.name), flags: entry.isFile() ? "r+" : "r" }))
    .values();
  const flushRemaining = async () => {
    for (const { path, flags } of paths) {
      const file = await open(path, flags);
      await file.sync().finally(() => file.close());
    }
  };
  await Promise.all(Array.from({ length: PARALLEL_FLUSHES }, flushRemaining));
  flushFolderSync(folder);
}
