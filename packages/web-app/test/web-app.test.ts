import { randomUUID } from "node:crypto";
import { buffer } from "node:stream/consumers";
import JSZip from "jszip";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { SETUP_HEADERS, startCloudApi, startLocalApi, type TestApi } from "../../../test/cloud/api.ts";
import { seriousProblems } from "../../../test/page/serious-problems.ts";
import { client, imageForm, photo } from "../../api-server/test/client.ts";
import { startRendererService } from "../../api-server/test/renderer-service.ts";
import { startTokenIssuer } from "../../api-server/test/token-issuer.ts";
import { startWebApp } from "./open-app.ts";

const stops: (() => unknown)[] = [];
async function started<T extends { stop(): unknown }>(starting: Promise<T>): Promise<T> {
  const service = await starting;
  stops.unshift(() => service.stop());
  return service;
}
afterAll(async () => {
  for (const stop of stops) await stop();
});

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const heading = (page: Page, name: string) => page.getByRole("heading", { name, exact: true });
const listedNames = (page: Page) => page.locator("tbody a").allTextContents();

async function expectAccessibleAndFitting(page: Page): Promise<void> {
  expect(await seriousProblems(page, "html")).toEqual([]);
  const tooWide =
    "[...document.querySelectorAll('main, .rows, dialog')].some((e) => e.scrollWidth > e.clientWidth)";
  expect(await page.evaluate(tooWide)).toBe(false);
}

/** Presses Tab until the focused element has the given text or label. */
async function tabTo(page: Page, name: string): Promise<void> {
  const focusedName =
    "((e) => e.ariaLabel ?? e.querySelector('img')?.alt ?? e.textContent)(document.activeElement)";
  for (let presses = 0; presses < 80; presses++) {
    await page.keyboard.press("Tab");
    if ((await page.evaluate(focusedName)) === name) return;
  }
  throw new Error(`The Tab key does not reach "${name}"`);
}

describe("in a cloud", () => {
  let api: TestApi;
  let app: Awaited<ReturnType<typeof startWebApp>>;
  let issuer: Awaited<ReturnType<typeof startTokenIssuer>>;
  let token: string;
  let projectId: string;
  let folderId: string;
  let submissionId: string;
  let route: string;

  beforeAll(async () => {
    issuer = await started(startTokenIssuer());
    const renderer = await started(startRendererService());
    // Links with an unreachable host: the application and the report must not depend on it.
    api = await started(
      startCloudApi({ ...issuer, docxRendererUrl: renderer.url, publicUrl: "https://api.invalid/" }),
    );
    app = await started(startWebApp(api.url));
    await api.seedOrganization({ id: "clinic", name: "Clinic", members: { eva: ["ADMIN"] } });
    await api.seedPatients("clinic", ["P-1", "P-2"]);
    token = await issuer.token({ sub: "eva", name: "Dr Eva Novák" });
    const eva = client(api.url, { authorization: `Bearer ${token}`, "x-orbl-organization": "clinic" });
    projectId = await eva.create("projects", { name: "Sclerosis", type: "DIAGNOSIS_COLLECTION" });
    folderId = await eva.create("folders", { projectId, name: "Follow-up" });
    for (let n = 1; n <= 51; n++)
      await eva.create("submissions", { name: `Old ${n}`, type: "DIAGNOSIS", patientId: "P-1" });
    const fields = { name: "Visit <b>&", type: "DIAGNOSIS", patientId: "P-2", projectId, folderId };
    submissionId = await eva.create("submissions", fields);
    route = `_/clinic/submissions/${submissionId}`;
    const calibrated = await photo("Magnification: 212.4;\nImage width: 1.85mm;");
    await eva.upload(submissionId, imageForm(await photo()), "UNKNOWN");
    await eva.upload(submissionId, imageForm(await photo()), "R4/quadrant/B");
    await eva.upload(submissionId, imageForm(calibrated), "L3/quadrant/A");
  });

  test("takes the token from the fragment, stores it nowhere, and reports the route", async () => {
    const { page, calls } = await app.open(`${route}?tab=images`, { token });
    await heading(page, "Visit <b>&").waitFor();
    expect(page.url()).toBe(`${app.url}${route}?tab=images`);
    await expect.poll(() => calls.reportNavigation).toEqual([{ path: page.url(), ok: true }]);
    expect(await page.context().storageState()).toEqual({ cookies: [], origins: [] });
    expect(await page.evaluate("sessionStorage.length")).toBe(0);
  });

  test("follows the desktop's routes and language, and loads a repeated route again", async () => {
    const { page, calls } = await app.open("", { token });
    const go = async (path: string, ok: boolean) => {
      calls.reportNavigation = [];
      await page.evaluate(`desktop.navigate("/${path}")`);
      await expect.poll(() => calls.reportNavigation).toMatchObject([{ path: app.url + path, ok }]);
    };
    await heading(page, "Capillaroscopies").waitFor();
    await go("no/such/page", false);
    await go("desktop-capture-progress", true);
    await page.evaluate("desktop.setLanguage('sk')");
    await heading(page, "Prebieha snímanie").waitFor();
    expect(await page.locator("html").getAttribute("lang")).toBe("sk");

    const own = client(api.url, { authorization: `Bearer ${token}` });
    const id = await own.create("submissions", { name: "Private", type: "DIAGNOSIS" });
    await go(`_/private/submissions/${id}`, true);
    await heading(page, "Private").waitFor();
    await own.upload(id, imageForm(await photo()));
    await go(`_/private/submissions/${id}`, true);
    await page.getByAltText("Ľavý ukazovák, Sektor A").waitFor();
  });

  test("pages, searches and filters the list, and starts a capillaroscopy in the chosen folder", async () => {
    const { page, calls } = await app.open("", { token });
    await button(page, "Next page").click();
    await expect.poll(() => listedNames(page)).toEqual(["Old 2", "Old 1"]);
    await page.getByRole("searchbox").fill("p-2");
    await expect.poll(() => listedNames(page)).toEqual(["Visit <b>&"]);
    await page.getByRole("link", { name: "Visit" }).click();
    await heading(page, "Visit <b>&").waitFor();
    await page.goBack();
    expect(await page.getByRole("searchbox").inputValue()).toBe("p-2");

    await page.getByRole("searchbox").fill("nobody");
    await button(page, "Clear filters").click();
    await page.getByRole("combobox", { name: "Project" }).selectOption("Sclerosis");
    await page.getByRole("combobox", { name: "Folder" }).selectOption("Follow-up");
    await expect.poll(() => listedNames(page)).toEqual(["Visit <b>&"]);
    await button(page, "New capillaroscopy").click();
    await expect
      .poll(() => calls.createCapillaroscopyWithCamera)
      .toEqual([{ organizationId: "clinic", projectId, folderId }]);
  });

  test("works by keyboard alone, is accessible, and fits the smallest window in German", async () => {
    const { page, calls } = await app.open("", { token, language: "de" });
    await page.getByRole("link", { name: "Visit" }).waitFor();
    await expectAccessibleAndFitting(page);
    await tabTo(page, "Visit <b>&");
    await page.keyboard.press("Enter");
    await heading(page, "Visit <b>&").waitFor();
    await expectAccessibleAndFitting(page);
    // Sector A of the left hand is the last column, sector B of the right hand the second.
    const altAt = (hand: string, row: number, column: number) =>
      page
        .getByRole("table", { name: hand })
        .locator("tbody tr")
        .nth(row)
        .locator("td")
        .nth(column)
        .locator("img")
        .getAttribute("alt");
    expect([await altAt("Linke Hand", 1, 3), await altAt("Rechte Hand", 2, 1)]).toEqual([
      "Linker Mittelfinger, Sektor A",
      "Rechter Ringfinger, Sektor B",
    ]);

    await tabTo(page, "Linker Mittelfinger, Sektor A");
    await page.keyboard.press("Enter");
    const viewer = page.getByRole("dialog");
    await expect.poll(() => viewer.innerText()).toMatch(/P-2.*212,4x · Bildbreite 1,85 mm · Scope 7/s);
    await expect
      .poll(() => viewer.locator("img").evaluate((image) => Reflect.get(image, "naturalWidth")))
      .toBe(640);
    await expectAccessibleAndFitting(page);
    await page.keyboard.press("ArrowRight");
    await heading(page, "Rechter Ringfinger, Sektor B").waitFor();
    expect(await viewer.innerText()).not.toContain("212");
    await page.keyboard.press("Escape");
    await viewer.waitFor({ state: "detached" });

    // The focus is back on the photo, so the next stop is the position after it.
    await page.keyboard.press("Tab");
    await page.keyboard.press("Enter");
    await expect
      .poll(() => calls.loadCapillaroscopyWithCamera)
      .toEqual([{ organizationId: "clinic", submissionId, finger: "L4", fingerSector: "D" }]);
  });

  test("saves a report with the patient and each photo above its caption", async () => {
    const { page } = await app.open(route, { token, language: "de" });
    const [download] = await Promise.all([
      page.waitForEvent("download"),
      button(page, "Bericht speichern (DOCX)").click(),
    ]);
    expect(download.suggestedFilename()).toMatch(/^P-2 Visit.*\.docx$/);
    const docx = await JSZip.loadAsync(await buffer(await download.createReadStream()));
    const xml = await docx.file("word/document.xml")!.async("text");
    const text = xml
      .replaceAll("<w:drawing>", "[photo]")
      .replace(/<[^>]+>/g, " ")
      .replace(/\s+/g, " ");
    expect(text).toContain("Kapillaroskopie Visit &lt;b&gt;&amp; Patient P-2 Erstellt am");
    expect(text).toContain(
      "[photo] Linker Mittelfinger, Sektor A 212,4x · Bildbreite 1,85 mm [photo] Rechter Ringfinger, Sektor B " +
        "[photo] Unbekannter Finger, Unbekannter Sektor",
    );
    expect(xml).toMatch(/<w:tblHeader\/>.*P-2 · Visit/s);
    expect(text).not.toMatch(/[{}]/);
  });

  test("explains empty and failed states, and recovers with Retry", async () => {
    const empty = await app.open("", { token: await issuer.token({ sub: randomUUID() }) });
    await heading(empty.page, "No capillaroscopies yet").waitFor();

    await api.kill();
    const { page } = await app.open(route, { token, refuse: ["loadCapillaroscopyWithCamera"] });
    await page.getByRole("alert").getByText("temporarily unavailable").waitFor();
    await api.restart();
    await page.route("**/download/**", (request) => request.abort());
    await button(page, "Retry").click();
    await page.getByText("Some photos could not be loaded.").waitFor();
    await page.unrouteAll();
    await button(page, "Retry").click();
    await button(page, "Add photos").click();
    await page.getByText("The capture screen could not be opened.").waitFor();
    await page.route("**/report?*", (request) => request.fulfill({ status: 502 }));
    await button(page, "Save report (DOCX)").click();
    await page.getByText("The report could not be created.").waitFor();
    expect(await page.getByRole("alert").count()).toBe(2);
    await expectAccessibleAndFitting(page);
  });

  test("asks the desktop for a sign-in when the token is refused, and for the sign-out", async () => {
    const expired = await app.open(route, {
      token: await issuer.token({ sub: "eva", exp: 1 }),
      refuse: ["triggerLogin"],
    });
    await button(expired.page, "Sign in").click();
    await expired.page.getByText("The sign-in was not completed.").waitFor();
    expect(expired.calls.triggerLogin).toHaveLength(1);

    const { page, calls } = await app.open("", { token });
    await button(page, "Sign out").click();
    await button(page, "Sign in").waitFor();
    expect(calls.logout).toHaveLength(1);
  });

  test("passes only the code and the state on to the deep link", async () => {
    const { page, calls } = await app.open("desktop-auth-callback?code=a%2Bb&state=12ab&iss=other");
    const deepLink = "orbelle://auth/callback?code=a%2Bb&state=12ab";
    await expect.poll(() => calls.deepLink).toEqual([deepLink]);
    expect(await page.getByRole("link").getAttribute("href")).toBe(deepLink);
  });
});

test("in local mode, signs in with a form and never through the desktop's browser sign-in", async () => {
  const api = await started(startLocalApi());
  const app = await started(startWebApp(api.url));
  const { page, calls } = await app.open("desktop-login");
  await page.getByText("There is no user yet.").waitFor();
  const user = { name: "Eva", email: "eva@example.test", password: "right" };
  await client(api.url).ok("POST", "auth/local/setup/first-user", user, SETUP_HEADERS);
  await button(page, "Retry").click();

  await page.getByLabel("Email").fill(user.email);
  await page.getByLabel("Password").fill("wrong");
  await page.keyboard.press("Enter");
  await page.getByText("Incorrect email or password.").waitFor();
  await expectAccessibleAndFitting(page);
  await page.getByLabel("Password").fill(user.password);
  await page.keyboard.press("Enter");
  await heading(page, "Capillaroscopies").waitFor();

  await page.reload();
  await button(page, "Sign out").click();
  await page.getByLabel("Password").waitFor();
  expect(await page.context().cookies()).toEqual([]);
  expect(Object.keys(calls)).toEqual(["reportNavigation"]);
});
