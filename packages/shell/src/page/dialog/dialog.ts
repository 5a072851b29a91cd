// The page of a message box or file picker. Bundled separately as dist/page/dialog.js.
import { connectToMain } from "../index.ts";
import { el } from "./element.ts";
import { showFilePicker } from "./file-picker.ts";
import type { DialogContent, Question } from "./questions.ts";
import { STYLE } from "./style.ts";

const main = connectToMain();

addEventListener("DOMContentLoaded", async () => {
  const { question, icon, labels, font } = (await main.invoke("question")) as DialogContent;
  document.head.append(el("link", { rel: "icon", href: icon || "data:," }));
  const answer = (value: number | string | null) => main.send("answer", value);
  addEventListener("keydown", (event) => {
    if (event.key === "Escape") answer(null);
  });
  // Ignore key repeat, so that the Enter press that opened the dialog does not also confirm it.
  const ignoreHeldEnter = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || !event.repeat) return;
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener("keydown", ignoreHeldEnter, true);
  document.head.append(el("style", {}, STYLE));
  const faces = font.map(({ weight, source }) => new FontFace("Program", `url(${source})`, { weight }));
  for (const face of faces) document.fonts.add(face);
  // Wait for the fonts, which affect the dialog's measured size.
  await Promise.allSettled(faces.map((face) => face.load()));
  // The window frame cannot be measured while the new window still has its minimal size.
  for (let attempt = 0; innerWidth < 200 && attempt < 100; attempt++)
    await new Promise((resolve) => setTimeout(resolve, 20));
  if (question.kind === "message") showMessage(question.box, answer);
  else await showFilePicker(main, question, labels, answer);
});

type Box = Extract<Question, { kind: "message" }>["box"];

function showMessage(box: Box, answer: (button: number) => void): void {
  // The first paragraph is the heading; the rest is body text.
  const [heading = "", ...more] = box.message.split("\n\n");
  const { type = "info", buttons, defaultButton = 0, cancelButton = buttons.length - 1 } = box;
  const inOrder = buttons.map((label, index) =>
    el("button", { className: index === defaultButton ? "main" : "", onclick: () => answer(index) }, label),
  );
  // Button order: cancel first, the primary choice last.
  const [cancel] = inOrder.length > 1 ? inOrder.splice(cancelButton, 1) : [];
  const footer = el("footer", {}, ...(cancel ? [cancel] : []), ...inOrder.reverse());
  document.body.className = "box";
  const message = el(
    "main",
    { className: "message", role: "alertdialog", tabIndex: -1, ariaLabel: box.message },
    el("span", { className: `sign ${type}`, ariaHidden: "true" }),
    el("div", {}, el("h1", {}, heading), el("p", {}, more.join("\n\n")), el("p", {}, box.detail ?? "")),
  );
  document.body.append(message, footer);
  // No button has the initial focus: a foot pedal sends Space to take a photo, and must not confirm a deletion.
  message.focus({ preventScroll: true });
  addEventListener("keydown", ({ key, target }) => {
    if (key === "Enter" && !(target instanceof HTMLButtonElement)) answer(defaultButton);
  });
  const { width, height } = document.body.getBoundingClientRect();
  main.send("fit", {
    width: Math.ceil(width) + outerWidth - innerWidth,
    height: Math.ceil(height) + outerHeight - innerHeight,
  });
}
