/*
 * Records for a fixed time from a fixture camera, then prints the written frame rate, the dropped
 * frames and how long stopping took.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { openCaptureFixture } from "../../../../test/capture-fixture.ts";
import { figure, title } from "../../../../test/figures.ts";

const SECONDS = 60;

title(`A recording of ${SECONDS} seconds, 1920x1080 at 30 frames a second, while the preview runs`);
const fixture = openCaptureFixture("1920x1080@30 NV12");
await fixture.openCamera();
const { video } = fixture.service.capture;
video.startVideoRecording();
await sleep(SECONDS * 1000);
const stoppedAt = performance.now();
const { framesWritten, framesDropped, durationMs } = await video.stopVideoRecording();
// Frames are counted as intervals: 1801 frames over 60_000 ms have 1800 gaps between them, which
// gives 30.
figure("frames a second", ((framesWritten - 1) * 1000) / durationMs, "", "30 from the camera");
figure("frames dropped", framesDropped, "", "none", 0);
figure("until the file is complete", performance.now() - stoppedAt, "ms", "in the background");
await fixture.close();
