import { expect, onTestFinished, vi } from "vitest";
import { OpenCamera } from "../packages/framekit/src/capture/open-camera.ts";
import { ScriptClock } from "../packages/framekit/src/simulation/script-clock.ts";
import type { SimulatedSource } from "../packages/framekit/src/simulation/simulated-camera.ts";

/**
 * Returns a function that moves the running simulation to a second of its script. A test schedules its events later
 * than any timeout and jumps to each, so that it cannot miss one. Call before the camera starts.
 */
export function controlScriptTime(): (seconds: number) => Promise<void> {
  const start = vi.spyOn(OpenCamera, "start");
  onTestFinished(() => start.mockRestore());
  return async (seconds) => {
    const { clock } = start.mock.lastCall![0].source as SimulatedSource;
    await expect.poll(() => new ScriptClock(clock).startedAt).not.toBe(0);
    new Float64Array(clock)[0] = Date.now() - seconds * 1000;
  };
}
