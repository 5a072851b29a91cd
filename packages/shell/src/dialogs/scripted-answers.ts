import { readFileSync } from "node:fs";
import type { Answer } from "../page/dialog/questions.ts";

interface Line {
  button?: number;
  paths?: string[];
  cancelled?: boolean;
}

/**
 * Dialog answers for automated tests, in JSON Lines format. The file is read again for each dialog, so a test can
 * append an answer just before it is needed.
 */
export class ScriptedAnswers {
  readonly #file: string;
  #used = 0;

  constructor(file: string) {
    this.#file = file;
  }

  next(isMessage: boolean): Answer {
    const line = readFileSync(this.#file, "utf8")
      .split("\n")
      .filter((text) => text.trim())[this.#used];
    if (!line) return null;
    this.#used++;
    const { button, paths } = JSON.parse(line) as Line;
    return (isMessage ? button : paths?.[0]) ?? null;
  }
}
