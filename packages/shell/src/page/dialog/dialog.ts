// The page of a message box or a file picker. It becomes a script of its own, dist/page/dialog.js.
import { connectToMain } from "../index.ts";
import { el } from "./element.ts";
import { showFilePicker } from "./file-picker.ts";
import type { Asked, Question } from "./questions.ts";
import { STYLE } from "./style.ts";

const main = connectToMain();

addEventListener("DOMContentLoaded", async () => {
  const { question, title, icon, words, font } = (await main.invoke("question")) as Asked;
  document.head.append(el("link", { rel: "icon", href: icon || "data:," }));
  document.title = title;
  const answer = (value: number | string | null) => main.send("answer", value);
  addEventListener("keydown", (event) => {
    if (event.key === "Escape") answer(null);
  });
  // The press that asked the question must not answer it as well, however long it is held.
  const ignoreHeldEnter = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || !event.repeat) return;
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener("keydown", ignoreHeldEnter, true);
  document.head.append(el("style", {}, STYLE));
  const faces = font.map(({ weight, source }) => new FontFace("Program", `url(${source})`, { weight }));
  for (const face of faces) document.fonts.add(face);
  // The box is measured in them.
  await Promise.allSettled(faces.map((face) => face.load()));
  if (question.kind === "message") showMessage(question.box, answer);
  else await showFilePicker(main, question, words, answer);
});

type Box = Extract<Question, { kind: "message" }>["box"];

function showMessage(box: Box, answer: (button: number) => void): void {
  // What follows an empty line explains the question.
  const [heading = "", ...more] = box.message.split("\n\n");
  const { type = "info", buttons, defaultButton = 0, cancelButton = buttons.length - 1 } = box;
  const inOrder = buttons.map((label, index) =>
    el("button", { className: index === defaultButton ? "main" : "", onclick: () => answer(index) }, label),
  );
  // The way out stands first, and the first offer last, where the hand ends up.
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
  // No button has the focus at first: Space, which pedals type to take a photo, must not agree to delete one.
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
