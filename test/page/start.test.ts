/*
 * Checks how the page starts from its bootstrap answer: which camera it opens, at which position
 * the examination begins, and what still works when that answer fails. The order of calls matters
 * here, as the preview port must be requested before a camera is selected. The last test covers
 * settings that arrive later from elsewhere.
 */
import { afterAll, expect, it } from "vitest";
import type { AppSettings } from "../../src/shared/contract/index.ts";
import { capture } from "./microscope-page.ts";
import { bootstrap, camera, closeBrowser, openPage, settings } from "./open-page.ts";

afterAll(closeBrowser);

it("starts without an error, every registered element in its place, and opens the first camera", async () => {
  const { problems, page, calls } = await openPage({
    answers: {
      bootstrap: { ...bootstrap, cameras: [camera] },
      selectCamera: { camera, format: camera.formats[0], startResult: 0, sessionId: 1 },
    },
  });
  // The size and the index come from the first format of the only camera, without any choice by
  // the user.
  await expect
    .poll(() => calls.find(({ member }) => member === "selectCamera")?.payload)
    .toEqual({ key: "camera-1", width: 1600, height: 1200, formatIndex: 0 });
  const order = calls.map(({ member }) => member);
  expect(order.indexOf("requestPreviewPort")).toBeLessThan(order.indexOf("selectCamera"));
  expect(await page.title()).toBe("Orbelle");
  expect(problems).toEqual([]);
});

const at = (finger: "L2" | "R3", fingerSector: "B") => ({ finger, fingerSector });

// The stored position counts unless the latest photo was taken there. That photo is at L2/B, so
// R3/B is kept, while L2/B moves on to L2/C.
it.each([
  ["a new examination starts with the panoramic views if they come first", null, "L2/ABCD", true],
  ["a new examination starts at sector A otherwise", null, "L2/A", false],
  ["an examination goes on where it was before a crash", at("R3", "B"), "R3/B", true],
  ["a crash during a photo's review does not repeat the photo's position", at("L2", "B"), "L2/C", true],
])("%s", async (_, position, expected, autoAdvancePhotosFirstPanoramic) => {
  // Without a stored position the session is empty too, so the first two rows are new
  // examinations.
  const captures = position ? [capture("latest", "L2/B")] : [];
  const panoramic = { sectorsToShow: ["ABCD", "A", "B", "C"], autoAdvancePhotosFirstPanoramic };
  const { page } = await openPage({
    answers: {
      bootstrap: {
        ...bootstrap,
        settings: { ...settings, ...panoramic } as AppSettings,
        session: { sessionPath: "/session", capturesCount: captures.length, captures },
        position,
      },
    },
  });
  expect(await page.locator("#positionStamp b").textContent()).toBe(expected);
});

it("stays usable in English when the bootstrap request fails", async () => {
  const { page, calls, answers } = await openPage({
    answers: {
      bootstrap: () => {
        throw new Error("The camera service is not ready");
      },
    },
  });
  expect(await page.locator("#cameraNotice.error").innerText()).toBe("The camera service is not ready");
  // After the failure, the page must not go on to the camera by itself.
  expect(calls.some(({ member }) => member === "selectCamera" || member === "requestPreviewPort")).toBe(
    false,
  );
  // The cameras now come from their own request, so the refresh has to work without the data that
  // the bootstrap did not deliver.
  answers.listCameras = [camera];
  await page.getByRole("button", { name: "Refresh Cameras" }).first().click();
  await expect.poll(() => calls.some(({ member }) => member === "selectCamera")).toBe(true);
  await page.getByRole("button", { name: "Settings" }).click();
  expect(await page.getByRole("heading", { name: "Settings" }).isVisible()).toBe(true);
});

it("follows settings that change elsewhere, but not while the user edits them", async () => {
  const { page, emit } = await openPage();
  await page.getByRole("button", { name: "Settings" }).click();
  const language = page.getByLabel("Language");
  await language.selectOption("it");
  // The event brings the stored language along with the changed switch. The open form must keep
  // the unsaved choice, while the main screen behind it takes over the new value.
  await emit("onSettingsChanged", {
    settings: { ...settings, autoAdvancePhotos: false },
    source: "proxy:save",
  });
  expect(await language.inputValue()).toBe("it");
  expect(await page.locator("#autoAdvanceToggle").isChecked()).toBe(false);
});
