// The words that both ends of the line use.

export type FromPage =
  | { kind: "invoke"; id: number; channel: string; payload?: unknown }
  | { kind: "send"; channel: string; payload?: unknown }
  | { kind: "port"; address: string; message: unknown }
  | { kind: "command"; name: string }
  | { kind: "window-changed" }
  | { kind: "focus" }
  | { kind: "popup"; address: string };

export type ToPage =
  | { kind: "answer"; id: number; value?: unknown }
  | { kind: "failure"; id: number; name: string; message: string }
  | { kind: "event"; channel: string; payload?: unknown; port?: string };

/** The function that the browser gives the page for talking to the shell. */
export const PAGE_TO_SHELL = "shellPost";
/** The function that the page gives the shell for talking to it. */
export const SHELL_TO_PAGE = "shellReceive";

const BYTES = "\u0000bytes";

/** JSON that may hold bytes anywhere. */
export function encodeText(value: unknown, toBase64: (bytes: Uint8Array) => string): string {
  return JSON.stringify(value, function (this: Record<string, unknown>, key, plain: unknown) {
    // A Buffer has already turned itself into a list of numbers in `plain`.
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

/** How many bytes the fields have as JSON, and how many follow them. */
export const FRAME_HEAD_BYTES = 8;

/** The head, the fields, then the bytes of `data` as they are. */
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
