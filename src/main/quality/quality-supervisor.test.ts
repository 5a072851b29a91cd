/*
 * Drives a supervisor, the model lookup, a settings store and the startup benchmark against
 * scripted processes. setUp builds the supervisor over a temporary folder, with fakes for process
 * starts, camera frames and the event sink. setUpReady adds a fake clock and an answered init, so
 * that a test can hand over frames at exact times. Jobs are read back from what a FakeProcess was
 * sent, and results from the recorded events. In the live tests no process answers by itself: the
 * test emits the reply, the exit or nothing. The benchmark tests use a process that answers inside
 * post.
 */
import { EventEmitter } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import type { FrameRead } from "@quillon/framekit";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { CameraDescriptor, EventChannel, QualityAssessment } from "../../shared/contract/index.ts";
import { AppSettingsStore } from "../foundation/settings/app-settings.ts";
import { nowMillis } from "../foundation/utils.ts";
import type { QualityProcessRequest } from "./protocol.ts";
import { LEVEL_MODEL_FILE_STEM, PROBLEMS_MODEL_FILE_STEM, resolveQualityModels } from "./quality-models.ts";
import { runFirstStartupQualityBenchmark } from "./quality-startup-benchmark.ts";
import { QualitySupervisor } from "./quality-supervisor.ts";
import type { QualityApp } from "./quality-utility-process.ts";

// setUpReady installs fake timers; without this reset they would leak into the benchmark tests,
// which wait on real ones.
afterEach(() => vi.useRealTimers());

const READY = { type: "init", ok: true, enabled: true, reason: "" };
/**
 * One shared object, so that toBe can prove that the payload of a reply reaches the page
 * unchanged.
 */
const ASSESSMENT = { qualityLevel: "GOOD" } as QualityAssessment;
const frameOf = (pixelFormat: FrameRead["pixelFormat"], sequence = 1): FrameRead => ({
  result: 0,
  width: 1,
  height: 1,
  bytesPerRow: 4,
  pixelFormat,
  sequence,
  data: Uint8Array.of(1, 2, 3, 4),
});

/**
 * Records requests and stays silent until a test emits something. kill is a bare mock that causes
 * no exit, so a test that needs the exit emits it as well.
 */
class FakeProcess extends EventEmitter {
  readonly pid = 1;
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly requests: QualityProcessRequest[] = [];
  readonly kill = vi.fn();
  post(request: QualityProcessRequest) {
    // The clone keeps the frame as it was at the moment of posting; the supervisor frees the
    // frame's buffer right after.
    this.requests.push(structuredClone(request));
  }
  get jobs() {
    return this.requests.filter((request) => request.type === "infer");
  }
  finishJob(job = this.jobs.at(-1)!) {
    // Spreading the job returns its id and sessionId, which the supervisor compares with its
    // current job and camera session before it shows the payload.
    this.emit("message", { ...job, ok: true, payload: ASSESSMENT });
  }
}

function setUp({ models = [PROBLEMS_MODEL_FILE_STEM], enabled = true, source = "native" } = {}) {
  const resources = mkdtempSync(join(tmpdir(), "quality-"));
  onTestFinished(() => rmSync(resources, { recursive: true }));
  mkdirSync(join(resources, "models"));
  // Empty files are enough here, because the lookup is tested by name and no model is loaded.
  for (const name of models) writeFileSync(join(resources, "models", name), "");
  const processes: FakeProcess[] = [];
  // push returns the new length, so length minus one is the index of the process just added. The
  // first start yields processes[0], a restart processes[1].
  const startService = vi.fn(() => processes[processes.push(new FakeProcess()) - 1]);
  const sent: [EventChannel, unknown][] = [];
  const needs = {
    app: { installed: true, folders: { resources }, startService } as unknown as QualityApp,
    settingsStore: new AppSettingsStore("en", resources),
    events: { send: (channel: EventChannel, payload: unknown) => void sent.push([channel, payload]) },
    open: { selectedCamera: { source, index: 2 } as CameraDescriptor },
    transport: { queueFull: false, previewIpcQueueDropped: 0 },
    native: {
      cameraPreviewGetLatestQualityFrame: vi.fn((_: number, last: number) => frameOf("yuy2", last + 5)),
    },
  };
  const quality = new QualitySupervisor(needs, enabled);
  // The payloads of one channel in the order of sending.
  const payloads = (wanted: EventChannel) =>
    sent.filter(([channel]) => channel === wanted).map(([, value]) => value);
  // The objects in needs are handed out by reference, so a test can change transport.queueFull
  // after the supervisor was built.
  return { ...needs, quality, processes, startService, payloads, resources };
}

function setUpReady(options?: Parameters<typeof setUp>[0]) {
  // Installed before setUp, so that the supervisor's timers already run on the fake clock. Tests
  // step this clock to reach limits such as 1999 or 14,999 ms exactly.
  vi.useFakeTimers({ toFake: ["setTimeout", "setImmediate", "clearTimeout", "performance"] });
  const fixture = setUp(options);
  const worker = fixture.processes[0]!;
  worker.emit("message", READY);
  const deliverFrameAfter = (ms: number, frame = frameOf("rgba")) => {
    vi.advanceTimersByTime(ms);
    fixture.quality.maybeRunQualityInference(frame, nowMillis());
    // The frame loop reuses its buffer at once.
    frame.data!.fill(0);
    // Runs the setImmediate callback that posts the job. As the buffer has been overwritten by
    // now, a job that still shared it would contain zeros.
    vi.advanceTimersByTime(0);
  };
  // Undefined means that no camera:quality event was sent at all; null means that the last one
  // carried no assessment.
  const shown = () => fixture.payloads("camera:quality").at(-1);
  return { ...fixture, worker, deliverFrameAfter, shown };
}

test("the container is preferred to the plain file, and the level model alone is not enough", () => {
  const sealed = `${PROBLEMS_MODEL_FILE_STEM}.enc`;
  const { app, resources } = setUp({ models: [PROBLEMS_MODEL_FILE_STEM, sealed] });
  // A folder with the level model's name does not count as a model file, hence the empty
  // levelModelPath below.
  mkdirSync(join(resources, "models", LEVEL_MODEL_FILE_STEM));
  expect(resolveQualityModels(app)).toMatchObject({
    problemsModelPath: join(resources, "models", sealed),
    levelModelPath: "",
  });
  expect(setUp({ models: [LEVEL_MODEL_FILE_STEM] }).quality.qualityStatus()).toMatchObject({
    modelsAvailable: false,
    initializing: false,
    reason: "problems model k7m2q1f9.onnx[.enc] not found",
  });
});

describe("live assessment", () => {
  test("one full-size frame a second is assessed, one at a time", () => {
    const { worker, deliverFrameAfter, shown, native } = setUpReady();
    deliverFrameAfter(0);
    // The first job is still unanswered, so this frame is passed over although more than a second
    // has gone by.
    deliverFrameAfter(1500);
    expect(worker.jobs).toMatchObject([{ id: 1, frame: { pixelFormat: "yuy2" } }]);
    worker.finishJob();
    expect(shown()).toBe(ASSESSMENT);
    // 1500 ms after the first frame the next one is due at once. The fake camera returned sequence
    // 5 for the first request, so the second call passes 5 as the last sequence seen.
    deliverFrameAfter(0);
    worker.finishJob();
    // One millisecond short of a second after the second frame: the camera is not asked a third
    // time.
    deliverFrameAfter(999);
    expect(native.cameraPreviewGetLatestQualityFrame.mock.calls).toEqual([
      [2, 0],
      [2, 5],
    ]);
  });

  test("a Wi-Fi camera's preview frame is copied before the frame loop reuses it", () => {
    const { worker, deliverFrameAfter } = setUpReady({ source: "wifi" });
    deliverFrameAfter(0, frameOf("bgra"));
    expect(worker.jobs).toMatchObject([{ frame: { pixelFormat: "bgra", data: Uint8Array.of(1, 2, 3, 4) } }]);
  });

  test("a page that lags behind defers the inference for two seconds at most", () => {
    const { worker, deliverFrameAfter, transport } = setUpReady();
    transport.queueFull = true;
    deliverFrameAfter(0);
    // The wait counts from the first deferred frame: at 1999 ms nothing is posted, at 2000 ms the
    // job goes out although the queue is still full.
    deliverFrameAfter(1999);
    expect(worker.jobs).toHaveLength(0);
    deliverFrameAfter(1);
    expect(worker.jobs).toHaveLength(1);
  });

  test.each([{ fingerSector: " abcd" }, { showingCapturedImage: true }])(
    "nothing is assessed with %o",
    (context) => {
      const { worker, deliverFrameAfter, shown, quality } = setUpReady();
      deliverFrameAfter(0);
      // The context changes while job 1 is in flight. Its reply must then be dropped, and the
      // frame two seconds later must not start a second job.
      quality.indicator.updateQualityContext(context);
      worker.finishJob();
      deliverFrameAfter(2000);
      expect([shown(), worker.jobs.length]).toEqual([null, 1]);
    },
  );

  test("the previous camera's result is never shown for the next camera", () => {
    const { worker, deliverFrameAfter, shown, quality } = setUpReady();
    deliverFrameAfter(0);
    quality.resetCameraState();
    // The reset also clears the one-second pacing and the active job, so job 2 starts at the same
    // instant although job 1 has no answer yet.
    deliverFrameAfter(0);
    // A late reply to job 1 no longer matches the active job 2 and is ignored.
    worker.finishJob(worker.jobs[0]);
    expect(shown()).toBeNull();
    worker.finishJob(worker.jobs[1]);
    expect(shown()).toBe(ASSESSMENT);
  });

  test("a stalled process is replaced and killed, and the feature stays on", () => {
    const { worker, deliverFrameAfter, shown, quality, processes } = setUpReady();
    deliverFrameAfter(0);
    deliverFrameAfter(14_999);
    expect(processes).toHaveLength(1);
    // Reaches 15,000 ms since the job started, which is when a preview frame triggers the
    // replacement.
    deliverFrameAfter(1);
    // This reply comes from the retired process, so nothing is shown.
    worker.finishJob();
    expect(shown()).toBeUndefined();
    // The close request went unanswered for its full 3000 ms, which leads to the kill.
    vi.advanceTimersByTime(3000);
    expect(worker.kill).toHaveBeenCalled();
    // The exit of a retired process must not count as a crash; otherwise the feature would be
    // switched off here.
    worker.emit("exit", null);
    processes[1]!.emit("message", READY);
    expect(quality.qualityStatus()).toMatchObject({ active: true, reason: "" });
  });

  test("a crash stores the feature as off until the user switches it on", () => {
    const { worker, quality, processes, settingsStore, payloads, shown } = setUpReady();
    // Stored as on first, so that the false in the event below can only come from the crash.
    settingsStore.update({ qualityAssessmentEnabled: true });
    worker.emit("exit", 7);
    expect(payloads("settings:changed")).toMatchObject([
      { settings: { qualityAssessmentEnabled: false }, source: "quality:utility-process-crashed" },
    ]);
    // Every later settings update passes the stored value; the reason must survive that.
    quality.setQualityAssessmentEnabled(false);
    expect([shown(), quality.qualityStatus()]).toMatchObject([
      null,
      {
        requested: false,
        failureCode: "utility-process-crashed",
        reason: "Quality inference process exited unexpectedly with code 7",
      },
    ]);
    // Switching on clears the failure code and starts a second process; toEqual also proves that
    // failureCode is gone from the status.
    quality.setQualityAssessmentEnabled(true);
    expect(quality.qualityStatus()).toEqual({
      requested: true,
      modelsAvailable: true,
      workerReady: false,
      initializing: true,
      active: false,
      reason: "Quality assessment is initializing",
    });
    expect(processes).toHaveLength(2);
  });

  test("saving the settings restarts a process that failed to initialize, but not a healthy one", () => {
    const { quality, processes } = setUp();
    // A failed init leaves the process running and the feature requested. The reason alone ends
    // the initializing state.
    processes[0]!.emit("message", { ...READY, ok: false, enabled: false, reason: "Bad model" });
    expect(quality.qualityStatus()).toMatchObject({
      requested: true,
      initializing: false,
      reason: "Bad model",
    });
    quality.setQualityAssessmentEnabled(true);
    // Exit code 0 comes from the process already retired by the line above, so it changes nothing.
    processes[0]!.emit("exit", 0);
    processes[1]!.emit("message", READY);
    // The second process is ready, so this call returns early and the count stays at two.
    quality.setQualityAssessmentEnabled(true);
    expect([processes.length, quality.qualityStatus().active]).toEqual([2, true]);
  });
});

describe("first-start benchmark", () => {
  /** `answer` gives the duration of run `id` (1 is the warm-up), or ends the process. */
  async function benchmark(fixture: ReturnType<typeof setUp>, answer: (id: number) => number | "crash") {
    const worker = new FakeProcess();
    // Replies are emitted inside post, so this works only if the caller attaches its listeners
    // before it posts.
    worker.post = (request) => {
      worker.requests.push(request);
      if (request.type === "init") worker.emit("message", READY);
      const durationMs = request.type === "benchmark" ? answer(request.id) : undefined;
      if (request.type === "close" || durationMs === "crash") worker.emit("exit", 1);
      else if (durationMs !== undefined) worker.emit("message", { ...request, ok: true, durationMs });
    };
    // Used for the first start only. The fixtures passed in have the feature off, so the
    // supervisor has not started a process and the benchmark gets this one; later starts get a
    // plain FakeProcess.
    fixture.startService.mockReturnValueOnce(worker);
    await runFirstStartupQualityBenchmark({ ...fixture, startDelayMs: 0, intervalMs: 0 });
    const settings = fixture.settingsStore.get();
    expect(settings.qualityAssessmentBenchmarkVersion).toBe(1);
    return {
      stored: [settings.qualityAssessmentEnabled, settings.qualityAssessmentBenchmarkMaxMs],
      lastRequest: worker.requests.at(-1)?.type,
    };
  }

  // Run 1 does not count: 900 ms is ignored and the maximum of the others, 199.9, still switches
  // the feature on. Exactly 200 switches it off. A crash stores off with no maximum.
  test.each<[(number | "crash")[], boolean, number | null]>([
    [[900, 80, 199.9, 120], true, 199.9],
    [[10, 80, 200, 120], false, 200],
    [[10, 80, "crash"], false, null],
  ])("runs of %j ms decide %s", async (runs, enabled, maxMs) => {
    const fixture = setUp({ enabled: false });
    // Run ids start at 1, array positions at 0. The close request is expected even after a crash.
    expect(await benchmark(fixture, (id) => runs[id - 1]!)).toEqual({
      stored: [enabled, maxMs],
      lastRequest: "close",
    });
    expect(fixture.quality.qualityStatus().requested).toBe(enabled);
    expect(fixture.payloads("settings:changed")).toMatchObject([{ source: "quality:startup-benchmark" }]);
  });

  test("the user's choice wins over a running benchmark", async () => {
    const fixture = setUp({ enabled: false });
    const result = await benchmark(fixture, (id) => {
      // Marks the benchmark as decided during its last run. Runs of 10 ms would otherwise switch
      // the feature on; here neither that decision nor a maximum is stored.
      if (id === 4) fixture.settingsStore.update({ qualityAssessmentBenchmarkVersion: 1 });
      return 10;
    });
    expect(result).toEqual({ stored: [false, null], lastRequest: "close" });
  });

  test("quitting during the benchmark leaves it pending for the next start", async () => {
    const fixture = setUp({ enabled: false });
    const worker = new FakeProcess();
    worker.post = () => {
      // Disposal comes before the exit, so the benchmark can tell quitting from a crash, which
      // would have stored a decision.
      void fixture.quality.dispose();
      worker.emit("exit", null);
    };
    fixture.startService.mockReturnValueOnce(worker);
    await runFirstStartupQualityBenchmark({ ...fixture, startDelayMs: 0 });
    expect(fixture.settingsStore.get().qualityAssessmentBenchmarkVersion).toBe(0);
  });

  test("without models the decision is off, and no process starts", async () => {
    // With no process there is no last request; toEqual treats the undefined lastRequest as
    // absent.
    expect(await benchmark(setUp({ enabled: false, models: [] }), () => 10)).toEqual({
      stored: [false, null],
    });
  });
});
