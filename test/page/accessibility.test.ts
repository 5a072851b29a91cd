import { afterAll, describe, expect, it } from "vitest";
import { capture } from "./microscope-page.ts";
import { bootstrap, camera, closeBrowser, openPage } from "./open-page.ts";
import { seriousProblems } from "./serious-problems.ts";

afterAll(closeBrowser);

interface Overlay {
  showModal?(): void;
  close(): void;
  classList: { toggle(name: string, force: boolean): void };
}

describe("an automatic accessibility check finds nothing serious", () => {
  it("on the capture screen, with and without a camera", async () => {
    const captures = [capture("photo", "L2/A"), capture("video", "L2/A", { mediaType: "video" })];
    const session = { sessionPath: "/session", capturesCount: 2, captures };
    const { page, emit } = await openPage({
      answers: { bootstrap: { ...bootstrap, cameras: [camera], session } },
    });
    await page.locator(".capture-card").first().click();
    expect(await seriousProblems(page, "body")).toEqual([]);
    const lost = {
      cameraKey: camera.key,
      sessionId: 1,
      message: "Gone",
      messageKey: "cameraStatusDisconnected",
    };
    await emit("onCameraStatus", { ...lost, state: "fatal" });
    expect(await seriousProblems(page, "#previewHolder")).toEqual([]);
  });

  it("on any dialog or overlay", async () => {
    const { page } = await openPage();
    const ids = await page.locator("dialog, .overlay").evaluateAll((all) => all.map(({ id }) => id));
    expect(ids).toHaveLength(14);
    // The code that opens these dialogs sets their headings.
    await page.evaluate("errorDialogTitle.textContent = textPromptTitle.textContent = 'Heading'");
    for (const id of ids) {
      const toggle = (open: boolean) =>
        page.locator(`#${id}`).evaluate((element, show) => {
          const overlay = element as unknown as Overlay;
          if (!overlay.showModal) overlay.classList.toggle("hidden", !show);
          else if (show) overlay.showModal();
          else overlay.close();
        }, open);
      await toggle(true);
      expect(await seriousProblems(page, `#${id}`), id).toEqual([]);
      await toggle(false);
    }
  });
});
