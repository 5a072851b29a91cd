import { FRAME_HEAD_BYTES } from "./wire.ts";

/**
 * Opens a message port to the main process, which also fires "close". Messages are not queued for late listeners,
 * and a message's `data` is valid only until the next message arrives.
 */
export function openPortTo(address: string, post: (message: unknown) => void): MessagePort {
  const port = new MessageChannel().port1;
  const connection = new AbortController();
  let uploads: Promise<WebSocket> | undefined;
  port.postMessage = (message) => {
    if (!(message?.data instanceof Uint8Array)) return post(message);
    // A WebSocket takes a third of the processor time of POST requests. The main process closes it with the port.
    uploads ??= new Promise((resolve) => {
      const socket = new WebSocket(address.replace("http", "ws"));
      socket.onopen = () => resolve(socket);
      socket.onclose = () => connection.abort();
    });
    const { data, ...fields } = message;
    void uploads.then((socket) => {
      socket.send(JSON.stringify(fields));
      socket.send(data);
    });
  };
  port.close = () => connection.abort();
  receive(port, address, connection.signal)
    // A broken connection is treated as a normal close.
    .catch(() => {})
    .finally(() => port.dispatchEvent(new Event("close")));
  return port;
}

async function receive(port: MessagePort, address: string, signal: AbortSignal): Promise<void> {
  const { body } = await fetch(address, { signal });
  const reader = body!.getReader({ mode: "byob" });
  let head = new ArrayBuffer(FRAME_HEAD_BYTES);
  // Double buffering: allocating per frame would cost more than the read. One buffer fills while the page uses the
  // other.
  let [next, last] = [new ArrayBuffer(0), new ArrayBuffer(0)];
  for (;;) {
    head = await fill(reader, head, FRAME_HEAD_BYTES);
    const [fields, bytes] = [new DataView(head).getUint32(0), new DataView(head).getUint32(4)];
    if (next.byteLength < fields + bytes) next = new ArrayBuffer(fields + bytes);
    next = await fill(reader, next, fields + bytes);
    const message = JSON.parse(new TextDecoder().decode(new Uint8Array(next, 0, fields)));
    if (bytes > 0) message.data = new Uint8Array(next, fields, bytes);
    port.dispatchEvent(new MessageEvent("message", { data: message }));
    [next, last] = [last, next];
  }
}

/** Reads exactly `length` bytes. A BYOB read detaches `memory`, so use the returned buffer instead. */
async function fill(
  reader: ReadableStreamBYOBReader,
  memory: ArrayBuffer,
  length: number,
): Promise<ArrayBuffer> {
  let buffer = memory;
  for (let filled = 0; filled < length; ) {
    const { value, done } = await reader.read(new Uint8Array(buffer, filled, length - filled));
    if (done) throw new Error("The main process has closed the port");
    buffer = value.buffer;
    filled += value.length;
  }
  return buffer;
}
