export function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, text = "") {
  return Object.assign(document.createElement(tag), { className, textContent: text });
}
