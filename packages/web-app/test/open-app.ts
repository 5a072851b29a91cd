// The built web application in Chromium, against a real API server, with a scripted desktop bridge.

import { createServer } from "node:http";
import { chromium } from "playwright-core";
import { listen } from "../../../test/cloud/servers.ts";
import { webAppHandler } from "../../../test/cloud/web-app.ts";
import { PATIENCE_MS } from "../../../test/patience.ts";
import { findBrowser } from "../../shell/src/browser/find.ts";

/** Records the calls of the application; `desktop.navigate` and `desktop.setLanguage` send it events. */
const bridgeScript = (language: string) => `
  const call = (member) => (payload) => recordCall(member, payload);
  globalThis.desktop = {};
  globalThis.OrbelleDesktopAPI = {
    ...Object.fromEntries(
      ["triggerLogin", "logout", "createCapillaroscopyWithCamera", "loadCapillaroscopyWithCamera", "reportNavigation"]
        .map((member) => [member, call(member)]),
    ),
    getLanguage: async () => "${language}",
    onLanguageChanged: (callback) => { desktop.setLanguage = callback; },
    onNavigate: (callback) => { desktop.navigate = callback; },
  };
  // Deep links are recorded instead of opened: starting one would also cancel the page's load event.
  navigation.addEventListener("navigate", (event) => {
    if (!event.destination.url.startsWith("orbelle:")) return;
    event.preventDefault();
    recordCall("deepLink", event.destination.url);
  });`;

export async function startWebApp(apiUrl: string) {
  const server = await listen(createServer(webAppHandler(apiUrl)));
  const url = `http://127.0.0.1:${server.port}/`;
  const browser = await chromium.launch({ executablePath: findBrowser("Vistrel"), args: ["--no-sandbox"] });

  /** `refuse` lists the bridge members that respond with a failure. */
  async function open(path: string, options: { token?: string; language?: string; refuse?: string[] } = {}) {
    await Promise.all(browser.contexts().map((context) => context.close()));
    // What the smallest window leaves below the program's top bar.
    const page = await browser.newPage({ viewport: { width: 1180, height: 712 }, reducedMotion: "reduce" });
    page.setDefaultTimeout(PATIENCE_MS);
    const calls: Record<string, unknown[]> = {};
    await page.exposeFunction("recordCall", (member: string, payload: unknown) => {
      calls[member] = [...(calls[member] ?? []), payload];
      return { ok: !options.refuse?.includes(member) };
    });
    await page.addInitScript(bridgeScript(options.language ?? "en"));
    const profile = encodeURIComponent(JSON.stringify({ name: "Dr Eva Novák" }));
    await page.goto(
      url + path + (options.token ? `#__orbelle_token=${options.token}&__orbelle_profile=${profile}` : ""),
    );
    return { page, calls };
  }

  return {
    url,
    open,
    async stop() {
      await browser.close();
      await server.stop();
    },
  };
}
