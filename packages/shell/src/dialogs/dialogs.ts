import { dirname, resolve } from "node:path";
import type { Dialogs, FilePicker, MessageBox, ShellWindow } from "../api.ts";
import type { Answer, PickerLabels, Question } from "../page/dialog/questions.ts";
import { createMissingFolder, removeEmptyFolders } from "./folder-view.ts";
import { labelsFor } from "./labels.ts";
import type { ScriptedAnswers } from "./scripted-answers.ts";

export type DialogPresenter = (
  question: Question,
  labels: PickerLabels,
  parent?: ShellWindow,
) => Promise<Answer>;

export class ShellDialogs implements Dialogs {
  #language: () => string;
  readonly #ask: DialogPresenter;

  /** With `scripted`, no dialog is shown and the answers come from a file. */
  constructor(language: string, ask: DialogPresenter, scripted: ScriptedAnswers | null) {
    this.#language = () => language;
    this.#ask = scripted ? async ({ kind }) => scripted.next(kind === "message") : ask;
  }

  useLanguage(current: () => string): void {
    this.#language = current;
  }

  async message({ parent, ...box }: MessageBox): Promise<number> {
    const answer = await this.#ask({ kind: "message", box }, labelsFor(this.#language()), parent);
    return typeof answer === "number" && answer in box.buttons
      ? answer
      : (box.cancelButton ?? box.buttons.length - 1);
  }

  async error(title: string, message: string, parent?: ShellWindow): Promise<void> {
    process.stderr.write(`${title}\n${message}\n`);
    await this.message({ parent, type: "error", title, message, buttons: ["OK"] });
  }

  /** Shows no cause: the system names it in English, with internal paths. */
  notSaved(fileName: string, parent?: ShellWindow): Promise<void> {
    return this.error(fileName, labelsFor(this.#language()).notSaved, parent);
  }

  openFile(picker: FilePicker): Promise<string | null> {
    return this.#pick("open-file", picker);
  }

  openFolder(picker: FilePicker): Promise<string | null> {
    return this.#pick("open-folder", picker);
  }

  async saveFile(picker: FilePicker): Promise<string | null> {
    const titled = { title: labelsFor(this.#language()).save, ...picker };
    if (!picker.startPath) return this.#pick("save-file", titled);
    // Without the proposed folder, the picker would start in a parent that may be meant for other data.
    const folder = dirname(resolve(picker.startPath));
    const created = await createMissingFolder(folder);
    const path = await this.#pick("save-file", titled);
    if (created && (!path || dirname(path) !== folder)) await removeEmptyFolders(folder, created);
    return path;
  }

  async #pick(
    kind: "open-file" | "open-folder" | "save-file",
    { parent, ...picker }: FilePicker,
  ): Promise<string | null> {
    const answer = await this.#ask({ kind, picker }, labelsFor(this.#language()), parent);
    return typeof answer === "string" ? answer : null;
  }
}
