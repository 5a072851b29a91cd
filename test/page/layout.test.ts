import sharp from "sharp";
import { afterAll, expect, it } from "vitest";
import { LANGUAGES } from "../../src/shared/constants.ts";
import { capture, openMicroscopePage } from "./microscope-page.ts";
import { bootstrap, camera, closeBrowser, settings } from "./open-page.ts";

afterAll(closeBrowser);

/** The visible controls whose middle is covered, whose label is cut off, or which are too narrow to be read. */
const FAULTY_CONTROLS = `[...document.querySelectorAll("button, select, input, .capture-card-badge")]
  .filter((control) => control.checkVisibility({ visibilityProperty: true }))
  .flatMap((control) => {
    const { x, y, width, height } = control.getBoundingClientRect();
    const hit = document.elementFromPoint(x + width / 2, y + height / 2);
    const name = control.id || control.className || control.textContent;
    if (!control.contains(hit) && !hit?.contains(control)) return [name + " is covered by " + (hit?.id || hit?.className)];
    const isCut = control.scrollWidth > control.clientWidth || control.scrollHeight > control.clientHeight;
    if (isCut && control.matches(".button, .capture-card-badge")) return [name + " is cut off"];
    return control.matches("select") && width < 120 ? [name + " is " + Math.round(width) + " pixels wide"] : [];
  })`;

/** Whether the toolbar covers the end of the fitted photo's scale bar, which is 1 mm long. */
const IS_SCALE_BAR_COVERED = `(() => {
  const { x, width, height } = photoViewerCanvas.getBoundingClientRect();
  const photoWidth = Math.min(width, (height * 4) / 3);
  const end = x + (width - photoWidth) / 2 + photoWidth * (0.0175 + 1 / 3);
  return photoViewerToolbar.getBoundingClientRect().x < end;
})()`;

it("every control and the scale bar can be seen at every window size, in every language", async () => {
  const microscope = { ...camera, type: "GSCOPE" as const };
  // The scale bar of such a photo is as long as a bar can be.
  const metadata = { wholeWidthMillimeters: 3 };
  const captures = ["L2/A", "L2/B"].map((position) => capture(position, position, { metadata }));
  const { page, emit } = await openMicroscopePage({
    captures,
    answers: {
      bootstrap: { ...bootstrap, cameras: [microscope], session: { sessionPath: "/session", captures } },
      selectCamera: { camera: microscope, format: camera.formats[0], startResult: 0, sessionId: 1 },
      getVideoRecordingStatus: { available: true },
      getGScopeControlState: { available: true, focusSupported: true, ledSupported: true, mode: 4 },
      hasVideoProcAmp: true,
    },
  });
  const photo = sharp({ create: { width: 400, height: 300, channels: 3, background: "#d9a183" } }).png();
  await page.route("**/_file_?*", async (route) => route.fulfill({ body: await photo.toBuffer() }));
  const faults: string[] = [];
  for (const state of ["live", "photo"]) {
    if (state === "photo") {
      await page.locator(".capture-card").click();
      await page.locator("#photoViewerToolbar").waitFor();
    }
    for (const [width, height] of [
      [911, 512],
      [960, 540],
      [1180, 760],
      [1366, 768],
      [1600, 900],
      [1920, 1080],
    ] as const) {
      await page.setViewportSize({ width, height });
      for (const { code: language } of LANGUAGES) {
        await emit("onSettingsChanged", { settings: { ...settings, language }, source: "settings:update" });
        const found = (await page.evaluate(FAULTY_CONTROLS)) as string[];
        if (state === "photo" && (await page.evaluate(IS_SCALE_BAR_COVERED)))
          found.push("the scale bar is covered");
        faults.push(...found.map((fault) => `${state} ${width} ${language}: ${fault}`));
      }
    }
  }
  expect(faults).toEqual([]);
});
