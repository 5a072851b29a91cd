/*
 * Keeps the running figures of the preview and writes them as one line of text. Each recorded
 * frame updates the shared metrics in the state, and a window of at least a second turns the frame
 * count into a rate. The text is refreshed less often than frames may arrive, except after a reset
 * or when a window closes.
 */
import type { PreviewFrameMessage } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { noPreviewMetrics, state } from "../core/state.ts";
import { previewModeLabel } from "./diagnostics.ts";

const WINDOW_MS = 1000;
const TEXT_INTERVAL_MS = 250;

/**
 * Zero is a valid count, so a drop counter can return to 0; NaN, infinity and negative numbers are
 * refused.
 */
const isCount = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;

export function resetPreviewMetrics() {
  state.previewMetrics = noPreviewMetrics();
  updatePreviewStatsText(true);
}

/** Counts a drawn frame. Missing or invalid numbers keep their previous value. */
export function recordPreviewFrame(frame: PreviewFrameMessage) {
  const metrics = state.previewMetrics;
  metrics.renderedTotal += 1;
  metrics.framesInWindow += 1;
  if (frame.width > 0) metrics.width = frame.width;
  if (frame.height > 0) metrics.height = frame.height;
  if (isCount(frame.droppedFrames)) metrics.dropped = Math.trunc(frame.droppedFrames);
  if (isCount(frame.queueDroppedFrames)) metrics.queueDropped = Math.trunc(frame.queueDroppedFrames);
  if (isCount(frame.producerFps)) metrics.producerFps = frame.producerFps;
  // Compares against the wall clock, so the timestamp has to be in epoch milliseconds. Clocks that
  // disagree can make this negative, which the text shows as 0.
  if (isCount(frame.timestampMs) && frame.timestampMs > 0) metrics.latencyMs = Date.now() - frame.timestampMs;
  const elapsed = performance.now() - metrics.windowStartedAt;
  const windowClosed = elapsed >= WINDOW_MS;
  if (windowClosed) {
    // Divides by the time that really passed: 31 frames in 1033 ms give 30.0. A window closes only
    // when a frame arrives, so the last rate stands while none do.
    metrics.fps = (metrics.framesInWindow * 1000) / elapsed;
    metrics.framesInWindow = 0;
    metrics.windowStartedAt = performance.now();
  }
  // Forced at the end of a window, so that a new rate shows at once.
  updatePreviewStatsText(windowClosed);
}

function updatePreviewStatsText(force = false) {
  const metrics = state.previewMetrics;
  const now = performance.now();
  if (!force && now - metrics.lastUiUpdateAt < TEXT_INTERVAL_MS) return;
  metrics.lastUiUpdateAt = now;
  dom.previewStats.textContent = [
    `Prod ${metrics.producerFps.toFixed(1)}`,
    `Rend ${metrics.fps.toFixed(1)}`,
    `Drawn ${metrics.renderedTotal}`,
    `Drop ${metrics.dropped}/${metrics.queueDropped}`,
    metrics.width && metrics.height ? `${metrics.width}x${metrics.height}` : "-",
    previewModeLabel(),
    `Lat ${metrics.latencyMs === null ? "-" : `${Math.max(0, Math.round(metrics.latencyMs))}ms`}`,
  ].join(" | ");
}
