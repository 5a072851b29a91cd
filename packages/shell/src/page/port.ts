import { packFrame, unpackFrame } from "./wire.ts";

/** An ordinary message port whose other end lies in the main process. It also fires "close". */
export function openPortTo(address: string): MessagePort {
  const { port1: inner, port2: outer } = new MessageChannel();
  const socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";
  const early: Uint8Array<ArrayBuffer>[] = [];

  inner.onmessage = ({ data }) => {
    const frame = packFrame(data, (size) => new Uint8Array(size));
    if (socket.readyState === WebSocket.CONNECTING) early.push(frame);
    else socket.send(frame);
  };
  socket.onopen = () => {
    for (const frame of early.splice(0)) socket.send(frame);
  };
  socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    inner.postMessage(unpackFrame(new Uint8Array(data)), [data]);
  };
  socket.onclose = () => {
    inner.close();
    outer.dispatchEvent(new Event("close"));
  };
  // A port tells its other end nothing when it is closed.
  outer.close = () => {
    MessagePort.prototype.close.call(outer);
    socket.close();
  };
  return outer;
}
