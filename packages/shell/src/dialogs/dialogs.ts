import type { Dialogs, FilePicker, MessageBox, ShellWindow } from "../api.ts";
import type { Answer, Question, Words } from "../page/dialog/questions.ts";
import type { ScriptedAnswers } from "./scripted-answers.ts";
import { wordsFor } from "./words.ts";

export type Asker = (question: Question, words: Words, parent?: ShellWindow) => Promise<Answer>;

export class ShellDialogs implements Dialogs {
  #language: () => string;
  readonly #ask: Asker;

  /** With `scripted`, no dialog is shown and the answers come from a file. */
  constructor(language: string, ask: Asker, scripted: ScriptedAnswers | null) {
    this.#language = () => language;
    this.#ask = scripted ? async ({ kind }) => scripted.next(kind === "message") : ask;
  }

  useLanguage(current: () => string): void {
    this.#language = current;
  }

  async message({ parent, ...box }: MessageBox): Promise<number> {
    const answer = await this.#ask({ kind: "message", box }, wordsFor(this.#language()), parent);
    return typeof answer === "number" && answer in box.buttons
      ? answer
      : (box.cancelButton ?? box.buttons.length - 1);
  }

  async error(title: string, message: string): Promise<void> {
    process.stderr.write(`${title}\n${message}\n`);
    await this.message({ type: "error", title, message, buttons: ["OK"] });
  }

  openFile(picker: FilePicker): Promise<string | null> {
    return this.#pick("open-file", picker);
  }

  openFolder(picker: FilePicker): Promise<string | null> {
    return this.#pick("open-folder", picker);
  }

  saveFile(picker: FilePicker): Promise<string | null> {
    return this.#pick("save-file", picker);
  }

  async #pick(
    kind: "open-file" | "open-folder" | "save-file",
    { parent, ...picker }: FilePicker,
  ): Promise<string | null> {
    const answer = await this.#ask({ kind, picker }, wordsFor(this.#language()), parent);
    return typeof answer === "string" ? answer : null;
  }
}
