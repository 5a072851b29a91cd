// Messages between the main process and the quality process.
import type { RawPixelFormat } from "@quillon/framekit";
import type { QualityAssessment } from "../../shared/contract/index.ts";

export interface QualityFrame {
  width: number;
  height: number;
  /** Row stride of the first plane. */
  bytesPerRow: number;
  /** YUV frames are converted in the quality process: converting would stall the frame loop. */
  pixelFormat: RawPixelFormat;
  data: Uint8Array;
}

export type QualityProcessRequest =
  | { type: "init"; problemsModelPath: string; levelModelPath: string }
  | { type: "infer"; id: number; sessionId: number; frame: QualityFrame }
  | { type: "benchmark"; id: number }
  | { type: "reset" }
  | { type: "close" };

export type Outcome<Result> = ({ ok: true } & Result) | { ok: false; error: string };

export type InitReply = { type: "init"; ok: boolean; enabled: boolean; reason: string };
export type InferenceReply = { type: "infer"; id: number; sessionId: number } & Outcome<{
  payload: QualityAssessment;
}>;
export type BenchmarkReply = { type: "benchmark"; id: number } & Outcome<{ durationMs: number }>;
export type LogMessage = {
  type: "log";
  level: "debug" | "info" | "warn" | "error";
  message: string;
  payload: object;
};

export type QualityProcessReply = InitReply | InferenceReply | BenchmarkReply | LogMessage;
