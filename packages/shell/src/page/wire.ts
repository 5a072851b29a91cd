// The words that both ends of the line use. Text travels as JSON, message ports carry frames.

export type FromPage =
  | { kind: "invoke"; id: number; channel: string; payload?: unknown }
  | { kind: "send"; channel: string; payload?: unknown }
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

const LENGTH_BYTES = 4;

/** The length of the fields, the fields as JSON, then the bytes of `data` as they are. */
export function packFrame(
  message: object,
  allocate: (size: number) => Uint8Array<ArrayBuffer>,
): Uint8Array<ArrayBuffer> {
  const { data, ...fields } = message as { data?: unknown };
  const bytes = data instanceof Uint8Array ? data : undefined;
  const header = new TextEncoder().encode(JSON.stringify(bytes ? fields : message));
  const frame = allocate(LENGTH_BYTES + header.length + (bytes?.length ?? 0));
  new DataView(frame.buffer, frame.byteOffset).setUint32(0, header.length);
  frame.set(header, LENGTH_BYTES);
  if (bytes) frame.set(bytes, LENGTH_BYTES + header.length);
  return frame;
}

/** `data` of the message is a view into the frame. */
export function unpackFrame(frame: Uint8Array<ArrayBuffer>): object {
  const length = new DataView(frame.buffer, frame.byteOffset).getUint32(0);
  const end = LENGTH_BYTES + length;
  const message = JSON.parse(new TextDecoder().decode(frame.subarray(LENGTH_BYTES, end)));
  return frame.length > end ? { ...message, data: frame.subarray(end) } : message;
}
