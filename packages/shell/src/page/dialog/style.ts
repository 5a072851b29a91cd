export const STYLE = `
:root { color-scheme: dark; font: 14px/20px Program, system-ui, sans-serif; color: #ededed; background: #272727; }
* { box-sizing: border-box; }
body { margin: 0; user-select: none; cursor: default; }
h1 { margin: 0; font-size: 15px; line-height: 22px; font-weight: 600; white-space: pre-line; }
p { margin: 8px 0 0; color: #bdbdbd; white-space: pre-line; user-select: text; }
p:empty { display: none; }
footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; padding: 0 20px 20px; }
button, input, select { font: inherit; color: inherit; min-height: 34px; border-radius: 6px; }
button { padding: 6px 16px; border: 0; background: #3b3b3b; }
button:hover { background: #484848; }
button.main { background: #2f6fd6; color: #fff; }
button.main:hover { background: #3d7ce0; }
button:disabled { background: #262626; color: #7d7d7d; }
input, select { padding: 6px 10px; border: 1px solid #777; background: #181818; }
:focus-visible { outline: 2px solid #fff; outline-offset: 2px; }

/* Wide enough for the buttons on one line; the text wraps to that width. */
body.box { width: max-content; min-width: 520px; max-width: 840px; }
/* Keeps the buttons visible when the text is taller than the screen. */
.box footer { position: sticky; bottom: 0; background: #272727; }
.message { width: 0; min-width: 100%; display: flex; gap: 16px; padding: 24px 20px 20px; overflow-wrap: anywhere;
  outline: 0; }
.sign { flex: none; width: 32px; height: 32px; border-radius: 50%; display: grid; place-content: center;
  font: 700 20px/1 system-ui, sans-serif; background: #2f6fd6; color: #fff; }
.sign::before { content: "i"; }
.sign.question::before { content: "?"; }
.sign.warning { background: #b45309; }
.sign.warning::before, .sign.error::before { content: "!"; }
.sign.error { background: #c4262e; }

body.picker { display: flex; flex-direction: column; height: 100vh; }
.row { display: flex; gap: 8px; align-items: center; padding: 16px 20px 0; }
.row input { flex: 1; min-width: 0; }
.picker footer { padding-top: 16px; }
.picker footer button:first-child { margin-right: auto; }
.notice { padding: 8px 20px 0; color: #ff9a96; }
.notice:empty { display: none; }
.entries { flex: 1; margin: 12px 20px 0; padding: 4px; overflow: auto; background: #181818; border-radius: 6px; min-height: 0; }
.entries > div { display: flex; gap: 10px; padding: 6px 10px; border-radius: 4px; white-space: nowrap; }
.entries > div:hover { background: #303030; }
.entries > div[aria-selected="true"] { background: #20334f; color: #cfe1ff; }
.entries > div[aria-disabled] { background: none; color: #7d7d7d; }
.entries > div::before { content: ""; flex: none; width: 16px; height: 12px; margin-top: 4px; border-radius: 2px;
  border: 1.5px solid #999; }
.entries > div.folder::before { border: 0; background: #8ab8ff; clip-path: polygon(0 0, 40% 0, 52% 18%, 100% 18%, 100% 100%, 0 100%); }
.entries:empty::before { content: attr(data-empty); display: block; padding: 24px; text-align: center; color: #999; }
`;
