import type { Dialogs, FilePicker, MessageBox } from "../api.ts";
import type { ScriptedAnswers } from "./scripted-answers.ts";

export type Question =
  | { kind: "message"; box: Omit<MessageBox, "parent"> }
  | { kind: "open-file" | "open-folder" | "save-file"; picker: Omit<FilePicker, "parent"> };

/** The index of a button, a path, or null for a question that was closed. */
export type Answer = number | string | null;

export type Asker = (question: Question) => Promise<Answer>;

export class ShellDialogs implements Dialogs {
  readonly #ask: Asker;

  /** Scripted answers take the place of the person in front of the screen. */
  constructor(ask: Asker, scripted: ScriptedAnswers | null) {
    this.#ask = scripted ? async ({ kind }) => scripted.next(kind === "message") : ask;
  }

  async message({ parent: _parent, ...box }: MessageBox): Promise<number> {
    const answer = await this.#ask({ kind: "message", box });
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
    { parent: _parent, ...picker }: FilePicker,
  ): Promise<string | null> {
    const answer = await this.#ask({ kind, picker });
    return typeof answer === "string" ? answer : null;
  }
}
