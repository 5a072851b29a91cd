import { afterAll, expect, it } from "vitest";
import { I18N } from "../../src/renderer/i18n/tables.ts";
import type { LanguageCode } from "../../src/shared/contract/index.ts";
import { bootstrap, camera, closeBrowser, type OpenPage, openPage, settings } from "./open-page.ts";

afterAll(closeBrowser);

/** Every text of the page, including hidden texts, accessible names and tooltips. */
const textsOfPage = (page: OpenPage["page"]) =>
  page.evaluate(`(() => {
    const texts = [];
    const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (walk.nextNode()) texts.push(walk.currentNode.data.trim());
    for (const name of ["title", "placeholder", "alt", "aria-label"])
      for (const element of document.querySelectorAll("[" + name + "]")) texts.push(element.getAttribute(name));
    return texts;
  })()`) as Promise<string[]>;

const others = (Object.keys(I18N) as LanguageCode[]).filter((language) => language !== "en");

it("leaves no English on any screen or dialog, one language after the other", async () => {
  const { page, emit, settled } = await openPage({
    answers: { bootstrap: { ...bootstrap, cameras: [camera] } },
  });
  await page.getByRole("button", { name: "Settings" }).click();
  for (const language of others) {
    const table = I18N[language];
    const same = new Set<string>(Object.values(table));
    const onlyEnglish = new Set<string>(Object.values(I18N.en).filter((text) => !same.has(text)));
    await emit("onSettingsChanged", { settings: { ...settings, language }, source: "settings:update" });
    // Content that is built in code is translated when its dialog opens.
    await page.evaluate("document.querySelector('#settingsDialog').close()");
    await page.locator("#openSettingsButton").click();
    await settled();
    expect(
      (await textsOfPage(page)).filter((text) => onlyEnglish.has(text)),
      language,
    ).toEqual([]);
  }
});

it("translates idle lines and keeps a live message", async () => {
  const { page, emit } = await openPage();
  const line = page.locator("#cameraStatus");
  const use = (language: LanguageCode) =>
    emit("onSettingsChanged", { settings: { ...settings, language }, source: "settings:update" });
  const write = (text: string) =>
    line.evaluate((element, live) => {
      element.textContent = live;
    }, text);
  await write("");
  for (const language of others) {
    await use(language);
    expect(await line.textContent()).toBe(I18N[language].cameraStatusIdle);
  }
  await write("Photo 7 is on its way");
  await use("en");
  expect(await line.textContent()).toBe("Photo 7 is on its way");
});
