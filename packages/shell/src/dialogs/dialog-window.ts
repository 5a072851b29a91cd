/*
 * Runs one dialog as a conversation between a window's page and handlers on a `Requests` object
 * made for that window. The page fetches its content with "question" and reports back with
 * "answer", which stores the result and destroys the window. The window's closing, not the answer
 * itself, completes the call. File pickers get further handlers for browsing folders and working
 * out the save path.
 */
import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import type { Answer, DialogContent, FileQuestion, Question } from "../page/dialog/questions.ts";
import { Requests } from "../requests.ts";
import type { BrowserWindow } from "../window.ts";
import { isFolder, makeFolder, startFolder, viewFolder, withExtension } from "./folder-view.ts";

const MESSAGE_SIZE = { width: 520, height: 220 };
const PICKER_SIZE = { width: 760, height: 560 };

/** Shows a dialog in its own window. Closing the window resolves to null. */
export async function askInWindow(
  content: DialogContent,
  createWindow: (size: { width: number; height: number }, requests: Requests) => BrowserWindow,
): Promise<Answer> {
  const { question } = content;
  const requests = new Requests();
  const window = createWindow(question.kind === "message" ? MESSAGE_SIZE : PICKER_SIZE, requests);
  // Stays null if the window closes before an answer arrives.
  let answered: Answer = null;
  requests.handle("question", () => content);
  requests.listen("answer", (_sender, answer) => {
    answered = answer as Answer;
    window.destroy();
  });
  requests.listen("fit", (_sender, size) => window.resize(size as typeof MESSAGE_SIZE));
  if (question.kind !== "message") answerPicker(requests, question.kind, question.picker);

  // Registered before loading starts, so that a close during the load is not missed.
  const closed = new Promise<void>((resolve) => window.once("closed", resolve));
  try {
    // Without a title in the markup, the window would show its URL.
    const page = `<!doctype html><meta charset=utf-8><title>${content.title.replaceAll("<", "&lt;")}</title>`;
    // The race lets a window closed mid-load end the wait even if its load never settles. Encoding
    // keeps characters such as # in the title from cutting the URL short.
    await Promise.race([closed, window.load(`data:text/html,${encodeURIComponent(page)}`)]);
  } catch (error) {
    // Otherwise the parent window would stay blocked.
    window.destroy();
    throw error;
  }
  await closed;
  return answered;
}

function answerPicker(
  requests: Requests,
  kind: Exclude<Question["kind"], "message">,
  { startPath, filters = [] }: FileQuestion,
): void {
  const saving = kind === "save-file";
  // For saving with a start path of /a/b.txt that is not a folder, the suggested name is "b.txt";
  // an existing folder gives an empty name.
  requests.handle("start", async () => ({
    folder: await startFolder(startPath, saving),
    name: saving && startPath && !(await isFolder(startPath)) ? basename(startPath) : "",
  }));
  requests.handle("view-folder", (_sender, payload) => {
    const { folder, filter } = payload as { folder: string; filter: number };
    // A negative filter index counts as 0, and without filters the extension list is empty.
    return viewFolder(folder, filters[Math.max(filter, 0)]?.extensions ?? []);
  });
  requests.handle("make-folder", (_sender, payload) => {
    const { folder, name } = payload as { folder: string; name: string };
    return makeFolder(folder, name);
  });
  requests.handle("save-target", (_sender, payload) => {
    const { folder, name } = payload as { folder: string; name: string };
    // The existence check uses the path after `withExtension`, so `exists` describes exactly the
    // path that is returned.
    const path = withExtension(join(folder, name), filters);
    return { path, exists: existsSync(path) };
  });
}
