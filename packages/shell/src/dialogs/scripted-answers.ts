import { readFileSync } from "node:fs";
import type { Answer } from "../page/dialog/questions.ts";

interface Line {
  button?: number;
  paths?: string[];
  cancelled?: boolean;
}

/**
 * Answers for automatic checks, one JSON record a line. The file is read again at each question, so that a check
 * may write an answer just before it is needed.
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
