import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { StreamDecoder } from "./stream-decoder.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
afterEach(() => void vi.unstubAllGlobals());

/** Accepts units but never decodes one. */
class HungDecoder extends EventTarget {
  static isConfigSupported = async () => ({ supported: true });
  state = "configured";
  decodeQueueSize = 0;
  configure() {}
  decode() {
    this.decodeQueueSize += 1;
  }
}

test("the page still responds if its decoder hangs, so that the camera is reconnected and not stopped", async () => {
  vi.stubGlobal("VideoDecoder", HungDecoder);
  vi.stubGlobal("EncodedVideoChunk", class {});
  const send = vi.fn();
  const decoder = new StreamDecoder(send);
  for (let timestampMicroseconds = 0; timestampMicroseconds < 5; timestampMicroseconds++) {
    const unit = { data: new Uint8Array(1), keyFrame: true, codec: "avc1.42c01f", timestampMicroseconds };
    decoder.receive({ channel: "camera:wifi-decoder-input", ...unit });
    await vi.advanceTimersByTimeAsync(4000);
  }
  const answers = send.mock.calls.map(([message]) => message.accepted);
  expect(answers).toEqual([true, true, true, true, false]);
});
