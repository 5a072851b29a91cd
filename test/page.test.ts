import { afterAll, expect, it } from "vitest";
import { closeBrowser, openPage } from "./open-page.ts";

afterAll(closeBrowser);

it("starts without an error, every registered element in its place", async () => {
  const { problems, page } = await openPage();
  expect(problems).toEqual([]);
  expect(await page.title()).toBe("Orbelle");
});
