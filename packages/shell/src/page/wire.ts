// Wire protocol types and encoding, shared by the page and the main process.

export type FromPage =
  | { kind: "invoke"; id: number; channel: string; payload?: unknown }
  | { kind: "send"; channel: string; payload?: unknown }
  | { kind: "port"; address: string; message: unknown }
  | { kind: "command"; name: string }
  | { kind: "window-changed" }
  | { kind: "focus" }
  | { kind: "popup"; address: string }
  | { kind: "external-link"; address: string };

export type ToPage =
  | { kind: "answer"; id: number; value?: unknown }
  | { kind: "failure"; id: number; name: string; message: string }
  | { kind: "event"; channel: string; payload?: unknown; port?: string };

/** Name of the DevTools binding that the page calls to send a message to the shell. */
export const PAGE_TO_SHELL = "shellPost";
/** Name of the page's global function that the shell calls to deliver a message. */
export const SHELL_TO_PAGE = "shellReceive";

/** An empty page that the shell serves. An iframe that starts here becomes a guest before its first real load. */
export const EMPTY_GUEST_URL = "https://guest.localhost/";

const BYTES = "\u0000bytes";

/** Serializes to JSON, with every `Uint8Array` encoded as base64. */
export function encodeText(value: unknown, toBase64: (bytes: Uint8Array) => string): string {
  return JSON.stringify(value, function (this: Record<string, unknown>, key, plain: unknown) {
    // `plain` is the result of `toJSON`, which turns a Buffer into an array of numbers.
    const original = this[key];
    return original instanceof Uint8Array ? { [BYTES]: toBase64(original) } : plain;
  });
}

export function decodeText(text: string, fromBase64: (text: string) => Uint8Array): unknown {
  if (!text.includes("\\u0000bytes")) return JSON.parse(text);
  return JSON.parse(text, (_key, value) =>
    typeof value?.[BYTES] === "string" ? fromBase64(value[BYTES]) : value,
  );
}

/** Size of the frame header: two big-endian uint32 values, the lengths of the JSON fields and of the binary data. */
export const FRAME_HEAD_BYTES = 8;

/** Encodes a port message: the header, the fields as JSON, then the raw bytes of `data`. */
export function packFrame(
  message: object,
  allocate: (size: number) => Uint8Array<ArrayBuffer>,
): Uint8Array<ArrayBuffer> {
  const { data, ...others } = message as { data?: unknown };
  const bytes = data instanceof Uint8Array ? data : new Uint8Array();
  const fields = new TextEncoder().encode(JSON.stringify(data === bytes ? others : message));
  const frame = allocate(FRAME_HEAD_BYTES + fields.length + bytes.length);
  const head = new DataView(frame.buffer, frame.byteOffset);
  head.setUint32(0, fields.length);
  head.setUint32(4, bytes.length);
  frame.set(fields, FRAME_HEAD_BYTES);
  frame.set(bytes, FRAME_HEAD_BYTES + fields.length);
  return frame;
}
