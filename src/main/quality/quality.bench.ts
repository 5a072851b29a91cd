/*
 * Measures the quality process with real models, started by the same functions as in the program.
 * It first times the models alone, then takes full HD frames from a simulated camera in two pixel
 * formats and follows each from the copy to the reply. Requests go out one at a time, because the
 * next message is taken as the answer to the last request.
 */
import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { openCaptureLayer } from "@quillon/framekit";
import { Service } from "../../../packages/shell/src/service.ts";
import { figure, median, title } from "../../../test/figures.ts";
import { freeBuffers } from "../foundation/free-buffers.ts";
import type { QualityFrame } from "./protocol.ts";
import { resolveQualityModels } from "./quality-models.ts";
import {
  closeQualityUtilityProcess,
  type QualityApp,
  startQualityUtilityProcess,
} from "./quality-utility-process.ts";

const RUNS = 20;
const app: QualityApp = {
  installed: false,
  folders: { application: ".", resources: "." },
  // Starts the service class directly, so no shell has to run.
  startService: (file, options = {}) => new Service(file, options),
};
const worker = startQualityUtilityProcess(app);
worker.post({ type: "init", ...resolveQualityModels(app) });
// The init reply; without this wait it would be taken for the first benchmark result.
await once(worker, "message");

title(`Quality assessment (${RUNS} runs each)`);
const modelTimes: number[] = [];
for (let id = 0; id < RUNS; id++) {
  worker.post({ type: "benchmark", id });
  modelTimes.push((await once(worker, "message"))[0].durationMs);
}
figure("both models, median", median(modelTimes), "ms", "at most 30", 30);

for (const type of ["NV12", "YUY2"]) {
  const devices = [{ name: "Scope", modes: [`1920x1080@30 ${type}`] }];
  const layer = openCaptureLayer({ simulation: JSON.stringify({ devices }) });
  layer.cameraInitialize();
  layer.cameraStartCapture(0, 1920, 1080, 0, true);
  const pauses: number[] = [];
  const roundTrips: number[] = [];
  // Counts frames, not attempts: a pass that gets no valid frame is repeated after another 100 ms.
  while (pauses.length < RUNS) {
    await sleep(100);
    const start = performance.now();
    const frame = layer.cameraPreviewGetLatestQualityFrame!(0, 0);
    if (frame.result !== 0) continue;
    // The program copies the frame in one turn of the event loop and posts it in the next.
    const copied = performance.now();
    worker.post({ type: "infer", id: 0, sessionId: 0, frame: frame as QualityFrame });
    // The copy and the post block separate turns, so the longer one counts: 6 ms and 4 ms give 6,
    // not 10.
    pauses.push(Math.max(copied - start, performance.now() - copied));
    freeBuffers(frame.data);
    await once(worker, "message");
    // Covers the copy, the transfer and the inference.
    roundTrips.push(performance.now() - start);
  }
  layer.cameraStopCapture(0);
  const against = `at most 15; median ${median(pauses).toFixed(1)}`;
  figure(`1080p ${type}, longest pause of the hand-over`, Math.max(...pauses), "ms", against, 15);
  figure(
    `1080p ${type}, frame to result, median`,
    median(roundTrips),
    "ms",
    "one frame is assessed a second",
  );
}
await closeQualityUtilityProcess(worker);
