/*
 * Answers the page's start request with the collected bootstrap data and quits the shell when
 * asked to.
 */
import type { Shell } from "@vistrel/shell";
import type { Handlers } from "../gate.ts";
import { collectBootstrapData } from "../operations/bootstrap.ts";

export function appHandlers(shell: Shell) {
  return {
    "app:bootstrap": () => collectBootstrapData(shell),
    "app:quit": () => {
      shell.quit();
      return { ok: true };
    },
  } satisfies Partial<Handlers>;
}
