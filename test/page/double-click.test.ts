import { afterAll, expect, it } from "vitest";
import { capture, openMicroscopePage } from "./microscope-page.ts";
import { closeBrowser, settings } from "./open-page.ts";

afterAll(closeBrowser);

const open = () => openMicroscopePage({ captures: ["1", "2", "3"].map((id) => capture(id, "L2/A")) });
const viewed = (id: string) => `.capture-card.selected:has-text("${id}.jpeg")`;

it("a double click acts like one click", async () => {
  const { page, asked, settled, emit } = await open();
  const doubleClick = async (control: string, result: string) => {
    await page.locator(control).dblclick();
    await settled();
    expect(await page.locator(result).isVisible(), control).toBe(true);
  };
  await doubleClick(".capture-card >> nth=0", viewed("3"));
  await doubleClick("#backToLiveButton", "#captureButton");
  await doubleClick("#captureOptionsButton", "#captureOptionsMenu");
  await doubleClick("#openSettingsButton", "#settingsDialog");
  await doubleClick("#advancedSettings summary", "#settingVideoRecordingQuality");
  await doubleClick("#settingCancelButton", "#captureButton");
  expect(asked("capturePhoto")).toEqual([]);

  const use = (more: Partial<typeof settings>) =>
    emit("onSettingsChanged", { settings: { ...settings, ...more }, source: "settings:update" });
  await use({ captureDelaySeconds: 3 });
  await doubleClick("#captureButton", "#captureButton:has-text('Cancel photo')");
  await page.locator("#captureButton").click();
  for (const [photos, autoAdvancePhotos] of [true, false].entries()) {
    await use({ captureReviewSeconds: 0, autoAdvancePhotos });
    // A slow double click, whose second press follows after the photo.
    await page.locator("#captureButton").click();
    await page.locator("#captureButton:enabled").waitFor();
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    await settled();
    expect(asked("capturePhoto")).toHaveLength(photos + 1);
  }
});

it("fast clicks on a button that stays the same all count", async () => {
  const { page } = await open();
  await page.locator(".capture-card").first().click();
  await page.locator("#previousReviewImageButton").click({ clickCount: 2 });
  expect(await page.locator(viewed("1")).isVisible()).toBe(true);
});
