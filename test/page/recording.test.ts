/*
 * Drives the record button of the microscope page against a scripted recorder and checks the
 * button's label, the status line and the requests that the page sends. The recorder's state is
 * one variable in the opening helper: the answers to start and stop write it, the page's status
 * polls read it, and `change` edits it from outside. Countdowns and polls depend on the page's
 * clock, which the tests move forward by hand. A test that expects no recording therefore first
 * moves the clock past the countdown, and only then looks at the list of start requests.
 */
import { afterAll, describe, expect, it } from "vitest";
import type { VideoRecordingStartOptions, VideoRecordingStatus } from "../../src/shared/contract/index.ts";
import { capture, LATE_MS, openMicroscopePage } from "./microscope-page.ts";
import { type Answers, bootstrap, camera, closeBrowser, settings } from "./open-page.ts";

afterAll(closeBrowser);

const idle = { available: true, recording: false, outputPath: null, error: null, durationMs: 0 };

/** Opens the page with a scripted recorder that runs until it is stopped. */
async function openRecorder(settings = {}, stopped = {}, answers: Answers = {}) {
  // Shared by the three recorder answers and `change`. It is replaced as a whole, never edited in
  // place, because `idle` is its first value and is used by every test here.
  let status: Partial<VideoRecordingStatus> = idle;
  const opened = await openMicroscopePage({
    settings,
    answers: {
      // A function rather than a fixed value, so that each poll gets the status of that moment.
      getVideoRecordingStatus: () => status,
      startVideoRecording: ({ maxDurationSeconds }: VideoRecordingStartOptions) => {
        // The page sends seconds and the status reports milliseconds: 90 becomes 90000. Without a
        // limit, the status carries null.
        const durationLimitMs = maxDurationSeconds ? maxDurationSeconds * 1000 : null;
        status = { ...idle, recording: true, outputPath: "/session/take.mp4", durationLimitMs };
        return status;
      },
      // This answer uses `opened`, which has no value until the page has opened, so a stop can
      // only be answered after that.
      stopVideoRecording: () => {
        // The recording joins the session before the stop is answered, so a session query that
        // follows the stop already finds it.
        opened.session.captures.push(capture("take", "L2/A", { mediaType: "video" }));
        status = { ...idle, outputPath: "/session/take.mp4" };
        // The extra fields go into this one reply only. They are not stored in `status`, so later
        // polls do not show them.
        return { ...status, ...stopped };
      },
      showConfirmDialog: true,
      startNewSession: { sessionPath: "", captures: [] },
      ...answers,
    },
  });
  const button = opened.page.locator("#videoRecordingButton");
  return {
    ...opened,
    button,
    label: async () => (await button.innerText()).trim(),
    /** Changes the recorder's status, and lets the page poll it. */
    async change(more: object) {
      await opened.settled();
      // The new status must be in place before the clock moves, or the poll would still read the
      // old one.
      status = { ...status, ...more };
      await opened.page.clock.runFor(1000);
    },
  };
}

describe("the record button", () => {
  it("does not start a recording in the next session after a countdown in the previous one", async () => {
    const { page, button, label, asked } = await openRecorder({ videoRecordingDelaySeconds: 3 });
    await page.locator("#captureButton").click();
    await page.locator(".capture-card").waitFor();
    // Lets the time after the photo pass before the countdown starts, so that the two do not
    // overlap.
    await page.clock.runFor(6000);
    await button.click();
    await expect.poll(label).toBe("Cancel start (3)");
    // Closing the session has to cancel the countdown, which the label shows by returning to its
    // idle text.
    await page.locator("#closeSessionButton").click();
    await expect.poll(label).toBe("Record Video");
    // Five seconds exceed the countdown of three, so a timer that survived the close would have
    // fired by now.
    await page.clock.runFor(5000);
    // Proves that the session really was replaced. Without this, the empty list of start requests
    // could just mean that nothing had happened yet.
    await expect.poll(() => asked("startNewSession")).toHaveLength(1);
    expect(asked("startVideoRecording")).toEqual([]);
  });

  it("reports no failure when only the session query after the start fails", async () => {
    const { button, label, read, settled } = await openRecorder(
      {},
      {},
      {
        getSessionInfo: () => {
          throw new Error("Session query failed");
        },
      },
    );
    await button.click();
    await expect.poll(label).toBe("Stop Recording (00:00)");
    // The check below is negative and reads the status once, so the failed query must have had its
    // chance to show up first.
    await settled();
    expect((await read()).status).not.toContain("Session query failed");
  });

  it("shows the running time, stays usable without a camera, and lists the stopped recording", async () => {
    const { page, emit, button, label, change, cards, asked, settled } = await openRecorder();
    await button.click();
    await expect.poll(label).toBe("Stop Recording (00:00)");
    // 3,725,000 ms are 3725 seconds, that is 1 hour, 2 minutes and 5 seconds. The hours appear in
    // the label only when they are needed: the start shows just 00:00.
    await change({ durationMs: 3_725_000 });
    await expect.poll(label).toBe("Stop Recording (01:02:05)");
    await emit("onCameraStatus", { cameraKey: null, sessionId: 1, state: "stopped", message: "Gone" });
    await settled();
    // Counted just before the stop, so that the difference further down belongs to the stop alone.
    const before = asked("getSessionInfo").length;
    await button.click();
    await expect.poll(cards).toEqual(["take.jpeg"]);
    // Several more polls may run in these three seconds. They must not read the session again, so
    // the count stays at one more than before.
    await page.clock.runFor(3000);
    await settled();
    expect(asked("getSessionInfo")).toHaveLength(before + 1);
    expect(await label()).toBe("Record Video");
    // The camera is still gone. The button worked for stopping, but with no recording left to stop
    // it is disabled.
    expect(await button.isDisabled()).toBe(true);
  });

  it("keeps the error of a failed photo on screen when a recording ends normally", async () => {
    const capturePhoto = () => {
      throw new Error("The disk is full");
    };
    const { page, button, label, cards } = await openRecorder({}, {}, { capturePhoto });
    await button.click();
    await expect.poll(label).toBe("Stop Recording (00:00)");
    await page.locator("#captureButton").click();
    const notice = page.locator("#cameraNotice");
    await expect.poll(() => notice.innerText()).toBe("The disk is full");
    await button.click();
    // The new card shows that the stop has been handled, so the notice is read after the moment at
    // which it could have been cleared.
    await expect.poll(cards).toEqual(["take.jpeg"]);
    expect(await notice.innerText()).toBe("The disk is full");
  });

  // Each row lists the steps in order. The key r starts the countdown, Enter opens the focused
  // older photo and F4 takes another photo. Escape is not pressed: the loop below turns it into a
  // click on Close Session.
  it.each([
    ["the countdown ends while an older photo is viewed", ["r", "Enter"]],
    ["the countdown ends while the session waits for a photo before it closes", ["r", "F4", "Escape"]],
    ["its key is pressed while an older photo is viewed", ["Enter", "r"]],
  ])("starts no recording if %s", async (_, keys) => {
    const { page, answers, asked, cards, read } = await openRecorder({
      videoRecordingDelaySeconds: 1,
      autoAdvancePhotos: false,
      captureReviewSeconds: 0,
      handsFreeShortcuts: { recordVideo: "KeyR" },
    });
    // This first photo is answered normally, because the rows need an older photo with a card that
    // can be focused.
    await page.locator("#captureButton").click();
    await expect.poll(cards).toHaveLength(1);
    // From here on a photo never finishes, so in the F4 row the session keeps waiting for it while
    // the countdown runs out.
    answers.capturePhoto = () => new Promise(() => {});
    await page.locator(".capture-card").focus();
    for (const key of keys) {
      if (key === "Escape") await page.locator("#closeSessionButton").click();
      else await page.keyboard.press(key);
    }
    // Exactly the delay of one second set above, so the countdown ends while the viewer or the
    // waiting close is still in the way.
    await page.clock.runFor(1000);
    await expect.poll(read).toMatchObject({ status: "Video recording start cancelled." });
    expect(asked("startVideoRecording")).toEqual([]);
  });

  it("cancels its own countdown", async () => {
    const { page, button, label, read, asked, settled } = await openRecorder({
      videoRecordingDelaySeconds: 10,
    });
    await button.click();
    await expect.poll(label).toBe("Cancel start (10)");
    // The same button that started the countdown cancels it.
    await button.click();
    await expect.poll(read).toMatchObject({ status: "Video recording start cancelled." });
    await expect.poll(label).toBe("Record Video");
    // Twelve seconds go past the ten of the countdown, so a timer left running would send its
    // request here.
    await page.clock.runFor(12_000);
    await settled();
    expect(asked("startVideoRecording")).toEqual([]);
    expect(await button.isEnabled()).toBe(true);
  });

  it("starts no recording with a camera that was opened during the countdown", async () => {
    const cameras = [camera, { ...camera, key: "other" }];
    // The page needs two cameras, so the test gives the whole bootstrap answer and puts the delay
    // into its settings.
    const { page, button, label, asked } = await openRecorder(
      {},
      {},
      {
        bootstrap: { ...bootstrap, cameras, settings: { ...settings, videoRecordingDelaySeconds: 3 } },
      },
    );
    await button.click();
    await expect.poll(label).toBe("Cancel start (3)");
    await page.locator("#cameraSelect").selectOption("other");
    // Three steps of one second take the clock through the full countdown, although the camera was
    // changed right after it began.
    for (let second = 0; second < 3; second += 1) await page.clock.runFor(1000);
    await expect.poll(label).toBe("Record Video");
    expect(asked("startVideoRecording")).toEqual([]);
  });

  it("warns when a recording's metadata was not saved", async () => {
    const { button, read, label } = await openRecorder({}, { metadataSaved: false });
    await button.click();
    await expect.poll(label).toContain("Stop");
    await button.click();
    const status = expect.stringMatching(/^Scientific metadata could not be saved\./);
    await expect.poll(read).toMatchObject({ status });
  });

  it("reports a recording that ended with its camera once the next picture is live", async () => {
    const { button, label, change, emit, read } = await openRecorder();
    // Hides the imported `camera` inside this test and sends a status event for session 1 instead.
    const camera = (state: "stopped" | "connecting" | "ready") =>
      emit("onCameraStatus", { cameraKey: null, sessionId: 1, state, message: "" });
    await button.click();
    await expect.poll(label).toContain("Stop");
    await camera("stopped");
    await change({ recording: false, error: "Camera stopped" });
    const report = { status: "Recording ended early: Camera stopped" };
    await expect.poll(read).toMatchObject(report);
    await camera("connecting");
    // While the camera connects, the report gives way to another status. It must not be lost, as
    // the next check shows.
    expect(await read()).not.toMatchObject(report);
    await camera("ready");
    expect(await read()).toMatchObject(report);
  });

  it("says on the cloud screen that the switch has ended the recording", async () => {
    const { page, button, label, asked } = await openRecorder();
    await button.click();
    await expect.poll(label).toContain("Stop");
    await page.locator("#modeCloudTab").click();
    // Each attempt moves the clock by another 100 ms before it looks, so the dialog is found even
    // if the page needs some time to ask for it.
    const dialogs = () => page.clock.runFor(100).then(() => asked("showWarningDialog"));
    await expect.poll(dialogs).toEqual([{ message: "Recording ended early: Camera stopped" }]);
  });

  it("warns when the encoder ended a recording early", async () => {
    const { button, read, label, change } = await openRecorder();
    await button.click();
    await expect.poll(label).toContain("Stop");
    // The raw text of the encoder is not shown as it is: the page recognises the full disk in it
    // and explains that instead.
    await change({ recording: false, error: "The video encoder stopped: No space left on device" });
    const status = expect.stringMatching(
      /^Recording ended early: The drive that stores the photos is full\./,
    );
    await expect.poll(read).toMatchObject({ status });
  });
});

it("starts a timed recording only with a valid duration", async () => {
  const { page, asked, button, label, settled } = await openRecorder();
  // The unit's value is its length in seconds: 3600 for hours, 60 for minutes and 1 for seconds.
  // Enter in the input submits the form.
  const start = async (unit: string, value: string) => {
    await page.locator("#videoRecordingOptionsButton").click();
    await page.locator("#videoDurationLimitUnit").selectOption(unit);
    await page.locator("#videoDurationLimitInput").fill(value);
    await page.locator("#videoDurationLimitInput").press("Enter");
  };
  const problem = page.locator("#videoDurationLimitInput + *");
  // The limit is 604800 seconds, or 168 hours, so 169 hours is one too many. An empty input shows
  // no message, yet must not start a recording either.
  for (const [unit, value, text] of [
    ["3600", "169", "Enter a whole number from 1 to 168."],
    ["1", "1.5", "Enter a whole number from 1 to 604800."],
    ["1", "", ""],
  ] as const) {
    await start(unit, value);
    expect(await problem.textContent()).toBe(text);
    // Closes the options, so that the next round can open them again with the same click.
    await page.keyboard.press("Escape");
  }
  await settled();
  expect(asked("startVideoRecording")).toEqual([]);
  for (const [unit, value] of [
    ["3600", "168"],
    ["60", "10080"],
    ["1", "90"],
  ] as const) {
    await start(unit, value);
    await expect.poll(label).toContain("Stop Recording (00:00 / ");
    await button.click();
    await expect.poll(label).toBe("Record Video");
    await page.clock.runFor(LATE_MS);
  }
  const limits = asked("startVideoRecording").map(
    (options) => (options as VideoRecordingStartOptions).maxDurationSeconds,
  );
  // Both 168 × 3600 and 10080 × 60 give 604800, the highest limit that is allowed, and 90 seconds
  // pass unchanged.
  expect(limits).toEqual([604_800, 604_800, 90]);
});

it("keeps the duration that is being typed when the delay beside it is changed", async () => {
  const { page, asked } = await openRecorder();
  await page.locator("#videoRecordingOptionsButton").click();
  await page.locator("#videoDurationLimitInput").fill("5");
  await page.locator("#videoRecordingDelaySelect").selectOption("3");
  // The first request comes from the delay alone. Waiting for it makes sure that its answer
  // arrives while the 5 is still unsaved in the input.
  await expect.poll(() => asked("updateSettings")).toHaveLength(1);
  await page.locator("#startLimitedVideoButton").click();
  await expect.poll(() => asked("updateSettings")).toHaveLength(2);
  // The typed 5 counts minutes, so it is saved as 5 × 60 = 300 seconds.
  expect(asked("updateSettings")[1]).toEqual({
    videoRecordingDelaySeconds: 3,
    videoRecordingDurationLimitSeconds: 300,
  });
});
