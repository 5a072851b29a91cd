// The whole program in local mode, and what a user does in it. Shared by the tests and the benchmarks.
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { ADMIN, LOCAL_CONFIG } from "./local-stack.ts";
import { type ProgramOptions, startProgram } from "./program.ts";

export const START_LOCAL = fileURLToPath(new URL("../scripts/start-local.mjs", import.meta.url));

/**
 * Individual entries of the caller's configuration override the local defaults, and the rest of
 * the defaults stay in force.
 */
export function startLocalProgram(options: ProgramOptions) {
  return startProgram({ ...options, config: { ...LOCAL_CONFIG, ...options.config } });
}

/**
 * The web application runs in a frame inside the program's page, so its elements cannot be found
 * from the page itself.
 */
export const webApp = (page: Page) => page.frameLocator("#cloudWebview");

/**
 * Needs the setup dialog of a database without users. The heading appears in the web application's
 * frame, so waiting for it covers the sign-in as well as the setup.
 */
export async function createFirstAdmin(page: Page): Promise<void> {
  await page.fill("#localFirstSetupName", ADMIN.name);
  await page.fill("#localFirstSetupEmail", ADMIN.email);
  await page.fill("#localFirstSetupPassword", ADMIN.password);
  await page.fill("#localFirstSetupPasswordConfirm", ADMIN.password);
  await page.keyboard.press("Enter");
  await webApp(page).getByRole("heading", { name: "Capillaroscopies", exact: true }).waitFor();
}

/** Leaves the page on the capture screen. */
export async function startCapillaroscopy(page: Page, name: string): Promise<void> {
  await webApp(page).getByRole("button", { name: "New capillaroscopy" }).first().click();
  await page.fill("#submissionNameInput", name);
  await page.click("#uploadButton");
  await page.waitForSelector("#uploadDialog", { state: "hidden" });
  // The button is enabled later than the dialog closes, and a photo taken before that could be
  // lost.
  await page.waitForSelector("#captureButton:enabled");
}

/**
 * Needs a session: without session data the last line throws.
 */
export async function apiUrlOf(page: Page): Promise<string> {
  const response = await page.evaluate(() => OrbelleDesktopAPI.getAuthSession());
  if (!response.ok) throw new Error(response.error);
  return response.data!.apiBaseUrl;
}
