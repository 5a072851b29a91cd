import { ByteQueue } from "./byte-queue.ts";
import { MAX_ENCODED_FRAME_BYTES } from "./types.ts";

const MAX_HEADER_BYTES = 4096;
const HEADER_END = "\r\n\r\n";

/** The boundary of a "multipart/x-mixed-replace" content type, or null for any other type. */
export function multipartBoundary(contentType = ""): string | null {
  // Some servers include the two leading dashes in the parameter.
  return /^multipart\/x-mixed-replace\s*;.*?boundary="?(?:--)?([^";\s]+)/i.exec(contentType)?.[1] ?? null;
}

/** Splits a Motion JPEG response into its parts, with or without Content-Length headers. */
export class MultipartReader {
  readonly #queue = new ByteQueue();
  readonly #boundary: string;
  /** Null while a part's headers are being read. */
  #body: { length: number | null; searched: number } | null = null;

  constructor(boundary: string) {
    this.#boundary = `--${boundary}`;
  }

  /** Returns the parts that `chunk` completes. Throws if the stream is malformed or a part is too large. */
  push(chunk: Uint8Array): Buffer[] {
    this.#queue.append(chunk);
    const parts: Buffer[] = [];
    for (let part = this.#next(); part; part = this.#next()) parts.push(part);
    return parts;
  }

  #next(): Buffer | null {
    this.#body ??= this.#readHeaders();
    const body = this.#body;
    if (!body) return null;
    const queue = this.#queue;
    if (body.length === null) {
      const delimiter = `\r\n${this.#boundary}`;
      const end = queue.bytes.indexOf(delimiter, body.searched, "latin1");
      if (end >= 0) body.length = end;
      body.searched = Math.max(0, queue.length - delimiter.length);
    }
    if ((body.length ?? body.searched) > MAX_ENCODED_FRAME_BYTES) {
      throw new Error("Invalid Motion JPEG stream: a frame is too large");
    }
    if (body.length === null || queue.length < body.length) return null;
    this.#body = null;
    return queue.take(body.length);
  }

  #readHeaders() {
    const text = this.#queue.bytes.toString("latin1", 0, MAX_HEADER_BYTES);
    const start = text.indexOf(this.#boundary);
    const end = start < 0 ? -1 : text.indexOf(HEADER_END, start);
    if (end < 0) {
      if (text.length < MAX_HEADER_BYTES) return null;
      throw new Error("Invalid Motion JPEG stream: a frame header is missing");
    }
    this.#queue.skip(end + HEADER_END.length);
    const length = /^content-length:\s*(\d+)/im.exec(text.slice(start, end))?.[1];
    return { length: length ? Number(length) : null, searched: 0 };
  }
}
