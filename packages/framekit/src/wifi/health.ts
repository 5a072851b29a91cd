import type { WifiCodec } from "./types.ts";

/** Counters of one camera session, for diagnostics and video metadata. */
export class WifiCaptureHealth {
  readonly counters: Record<string, number> = {};
  #codec: WifiCodec | null = null;
  #decodedSize: { width: number; height: number } | null = null;

  count(name: string, amount = 1): void {
    this.counters[name] = (this.counters[name] ?? 0) + amount;
  }

  received(codec: WifiCodec): void {
    this.#codec = codec;
    this.count(codec === "jpeg" ? "jpegReceived" : "h264Chunks");
  }

  decoded(width: number, height: number): void {
    this.#decodedSize = { width, height };
    this.count("decodedFrames");
  }

  snapshot() {
    return { codec: this.#codec, decodedSize: this.#decodedSize, counters: { ...this.counters } };
  }
}

/** The increase of each counter since `baseline` was copied. */
export function wifiCounterDelta(
  counters: Readonly<Record<string, number>>,
  baseline: Readonly<Record<string, number>>,
): Record<string, number> {
  return Object.fromEntries(
    Object.entries(counters).map(([name, value]) => [name, value - (baseline[name] ?? 0)]),
  );
}

const FAILURE_CATEGORIES: [RegExp, string][] = [
  [/timed out|ETIMEDOUT/, "timeout"],
  [/ECONNREFUSED|UNREACH|EHOSTDOWN/, "unreachable"],
  [/closed|aborted|hang up|ECONNRESET|EPIPE/, "connection-lost"],
  [/Invalid|Parse Error|HTTP status/, "protocol"],
];

/** Classifies a connection error. Unlike the error's message, the category contains no address. */
export function wifiFailureCategory({ message }: Error): string {
  return FAILURE_CATEGORIES.find(([pattern]) => pattern.test(message))?.[1] ?? "other";
}
