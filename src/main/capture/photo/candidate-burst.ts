/*
 * Collects the candidate frames from which a photo can be chosen. A plan based on the best-moment
 * setting and the processor count fixes how many rounds there are and how long to wait between
 * them. Each round checks that the same camera session is still open, reads one frame and drops it
 * if it has another size or is a repeat. The result may hold fewer frames than planned, or none.
 */
import { availableParallelism } from "node:os";
import { captureCandidatePlan } from "@quillon/framekit";
import { createLogger } from "../../foundation/app-logger.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import type { Clock } from "../clock.ts";
import { type CaptureCandidate, isEncodedFrame } from "./capture-frame.ts";
import type { CaptureFrames } from "./capture-frames.ts";

const SLOW_BENCHMARK_MS = 200;
const LOW_POWER_PROCESSORS = 2;

const log = createLogger("camera-service");

/**
 * The camera key and session number are those of the press; the burst ends once either differs.
 */
interface BurstRequest {
  canPreserveNativeJpeg: boolean;
  bestMomentEnabled: boolean;
  expectedCameraKey: string;
  expectedSessionId: number;
}

/** Reads a few frames around the press of the button. */
export class CandidateBurst {
  readonly #camera: Pick<CaptureCamera, "selectedCamera" | "cameraSessionId" | "settingsStore">;
  readonly #frames: Pick<CaptureFrames, "resolveCaptureCandidate">;
  readonly #clock: Clock;
  readonly #processors: number;

  constructor(
    camera: Pick<CaptureCamera, "selectedCamera" | "cameraSessionId" | "settingsStore">,
    frames: Pick<CaptureFrames, "resolveCaptureCandidate">,
    clock: Clock,
    processors = availableParallelism(),
  ) {
    this.#camera = camera;
    this.#frames = frames;
    this.#clock = clock;
    this.#processors = processors;
  }

  /** The first candidate is read before this returns its promise. */
  async collectCaptureCandidates(request: BurstRequest): Promise<CaptureCandidate[]> {
    const { canPreserveNativeJpeg, bestMomentEnabled, expectedCameraKey, expectedSessionId } = request;
    const lowPower = this.#isLowPower();
    // A slow benchmark makes a computer with many processors get the plan for two.
    const { candidateCount, intervalMs } = captureCandidatePlan(
      bestMomentEnabled,
      lowPower ? LOW_POWER_PROCESSORS : this.#processors,
    );
    const startedAt = this.#clock.monotonic();
    const elapsed = () => this.#clock.monotonic() - startedAt;
    const candidates: CaptureCandidate[] = [];
    const sequences = new Set<number>();
    for (let round = 0; round < candidateCount; round++) {
      // Round 0 must not wait, or the first frame would be read later than the press.
      if (round > 0) await this.#clock.wait(intervalMs);
      const { selectedCamera, cameraSessionId } = this.#camera;
      // Frames collected so far are kept, so a camera closed during the first wait still yields
      // the frame of the press.
      if (selectedCamera?.key !== expectedCameraKey || cameraSessionId !== expectedSessionId) break;
      const candidate = this.#frames.resolveCaptureCandidate(canPreserveNativeJpeg, elapsed());
      // A failed read uses up its round; it is not repeated.
      if (!candidate) continue;
      const { frame } = candidate;
      // The photo's scale belongs to the first frame's size.
      const first = candidates[0]?.frame ?? frame;
      if (frame.width !== first.width || frame.height !== first.height) continue;
      // Raw frames carry no sequence number, so repeats are recognised only among JPEG frames.
      if (isEncodedFrame(frame) && frame.sequence !== undefined) {
        // The camera has sent nothing new since the last round.
        if (sequences.has(frame.sequence)) continue;
        sequences.add(frame.sequence);
      }
      candidates.push(candidate);
    }
    log.info("Capture trigger window collected", {
      enabled: bestMomentEnabled,
      lowPower,
      requestedCandidates: candidateCount,
      candidateCount: candidates.length,
      elapsedMs: Math.round(elapsed()),
      nativeJpegCandidates: candidates.filter(({ frame }) => isEncodedFrame(frame)).length,
    });
    return candidates;
  }

  #isLowPower(): boolean {
    // Without settings or a benchmark the value is 0, which never counts as slow. The limit itself
    // is still fast: 200 is not slow, 201 is.
    const benchmarkMs = this.#camera.settingsStore?.get().qualityAssessmentBenchmarkMaxMs ?? 0;
    return this.#processors <= LOW_POWER_PROCESSORS || benchmarkMs > SLOW_BENCHMARK_MS;
  }
}
