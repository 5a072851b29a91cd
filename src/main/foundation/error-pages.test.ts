/*
 * Runs the inline scripts of the two error pages without a browser and checks how their buttons
 * and contact link behave. The open helper takes a finished page as text, rebuilds just enough of
 * a document from it, and executes the page's script against a bridge supplied by the test. A test
 * then clicks a button by its id and reads the state left on the fake buttons, the location or the
 * bridge's mocks. Bridge functions that never settle hold a page in its waiting state, while
 * rejections and negative answers drive it into its fallback.
 */
import { setImmediate } from "node:timers/promises";
import { runInNewContext } from "node:vm";
import { expect, test, vi } from "vitest";
import { buildLocalApiCrashedHtml, buildLocalStackErrorHtml, escapeHtml } from "./error-pages.ts";

interface Button {
  disabled: boolean;
  textContent: string;
  onclick(): void;
}

/** Runs the page's own script against its own buttons. */
function open(html: string, bridge: Record<string, () => Promise<unknown>>) {
  // Button texts are taken from the markup as they stand, without decoding entities. A script that
  // asks for an id missing from the markup gets undefined, and its assignment to onclick throws.
  const buttons = Object.fromEntries(
    [...html.matchAll(/<button id="([\w-]+)"[^>]*>([^<]*)</g)].map(([, id, textContent]) => [
      id!,
      { disabled: false, textContent } as Button,
    ]),
  );
  const link = { href: /<a href="([^"]+)"/.exec(html)![1]!, onclick: (_event: object) => {} };
  const location = { href: "data:", reload: vi.fn() };
  runInNewContext(/<script>(.*)<\/script>/s.exec(html)![1]!, {
    OrbelleDesktopAPI: bridge,
    document: {
      getElementById: (id: string) => buttons[id],
      querySelector: () => link,
      querySelectorAll: () => Object.values(buttons),
    },
    location,
  });
  // The handler's promise is not awaited, because it may be waiting for a bridge call that never
  // settles. One turn of the event loop is enough for promises that are already settled to run
  // their follow-up steps.
  const click = async (id: string) => {
    buttons[id]!.onclick();
    await setImmediate();
  };
  return { buttons, link, location, click };
}

const never = () => new Promise(() => {});
/**
 * The quote would end a string literal and the closing tag would end the script element. The
 * script must still produce exactly this address when it assigns location.href.
 */
const appUrl = 'https://app.example/"</script>';

test("escaping", () => {
  expect(escapeHtml(undefined)).toBe("");
  // The entity already in the input becomes "&amp;lt;", so it is shown as typed, and the single
  // quote stays as it is.
  expect(escapeHtml(`<a title="it's">&lt;`)).toBe("&lt;a title=&quot;it's&quot;&gt;&amp;lt;");
});

test("the contact line is a mail link that opens outside the window", () => {
  for (const html of [buildLocalStackErrorHtml("de", appUrl), buildLocalApiCrashedHtml("de")]) {
    expect(html).toContain('<html lang="de">');
    expect(html).toMatch(/<a href="mailto:([^"]+)">\1<\/a>/);
    const openExternalUrl = vi.fn(never);
    const preventDefault = vi.fn();
    const { link } = open(html, { openExternalUrl });
    link.onclick({ target: link, preventDefault });
    expect(preventDefault).toHaveBeenCalledOnce();
    expect(openExternalUrl).toHaveBeenCalledWith({ url: "mailto:support@orbelle.example" });
  }
});

test("choosing a folder restarts the program; cancelling enables the button again", async () => {
  // The outer ok says that the bridge call worked, the inner one that a folder was chosen.
  // Cancelling is therefore a successful call with a negative result.
  const choose = vi.fn().mockResolvedValueOnce({ ok: true, data: { ok: false, message: "cancelled" } });
  const saveLocalConfig = vi.fn(never);
  const page = open(buildLocalStackErrorHtml("en", appUrl), {
    chooseLocalDatabaseDataDir: choose,
    saveLocalConfig,
  });
  const folderButton = page.buttons["btn-db-folder"]!;

  await page.click("btn-db-folder");
  expect(folderButton).toMatchObject({ disabled: false, textContent: "Change Storage Folder" });
  choose.mockRejectedValueOnce(new Error("no bridge"));
  await page.click("btn-db-folder");
  expect(folderButton.disabled).toBe(false);
  expect(saveLocalConfig).not.toHaveBeenCalled();

  choose.mockResolvedValueOnce({ ok: true, data: { ok: true, dataDir: "/new" } });
  await page.click("btn-db-folder");
  expect(saveLocalConfig).toHaveBeenCalledWith({ localStorageDataDir: "/new" });
  // The pending save keeps the page in its restarting state, so both buttons are still disabled
  // here.
  expect(Object.values(page.buttons).map((button) => button.disabled)).toEqual([true, true]);
  expect(page.buttons["btn-retry"]!.textContent).toBe("Restarting...");
});

test.each([
  ["rejected", () => Promise.reject(new Error("gone"))],
  ["answered with a failure", async () => ({ ok: false, error: "busy" })],
])("a restart that is %s leaves the page usable", async (_, restart) => {
  const startPage = open(buildLocalStackErrorHtml("en", appUrl), { saveLocalConfig: restart });
  await startPage.click("btn-retry");
  expect(startPage.location.href).toBe(appUrl);
  const crashedPage = open(buildLocalApiCrashedHtml("en"), { restartApp: restart });
  await crashedPage.click("btn-restart");
  expect(crashedPage.location.reload).toHaveBeenCalledOnce();
});

test("a successful restart request leaves the page unchanged", async () => {
  const page = open(buildLocalApiCrashedHtml("en"), { restartApp: async () => ({ ok: true, data: {} }) });
  await page.click("btn-restart");
  expect(page.location.reload).not.toHaveBeenCalled();
  expect(page.buttons["btn-restart"]).toMatchObject({ disabled: true, textContent: "Restarting..." });
});
