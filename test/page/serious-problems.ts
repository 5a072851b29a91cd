/*
 * Loads axe-core into the page, runs it inside one element and returns a line for each serious or
 * critical violation, with the HTML of its nodes cut to 120 characters.
 */
import axe from "axe-core";
import type { Page } from "playwright-core";

/** Accessibility violations inside an element, without the minor ones. */
export async function seriousProblems(page: Page, selector: string) {
  await page.evaluate(axe.source);
  const found = await page.evaluate(
    (within) =>
      (globalThis as unknown as { axe: typeof axe }).axe.run(within, { resultTypes: ["violations"] }),
    selector,
  );
  return found.violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 120)).join(" | ")}`);
}
