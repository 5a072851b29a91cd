// A browser does things of its own with keys, links and dropped files. In a program's window it must not.

const COMMANDS: Record<string, string> = {
  BrowserBack: "browser-backward",
  BrowserForward: "browser-forward",
};
const SIDE_BUTTONS: Record<number, string> = { 3: "browser-backward", 4: "browser-forward" };

/** Letters that edit text together with Ctrl or Command. */
const EDITING = /^[acvxyz]$/i;
const MOVING = /^(Arrow|Home|End|Backspace|Delete|Insert|Enter)/;

function isBrowserShortcut(event: KeyboardEvent): boolean {
  // Right Alt writes characters on many keyboards and counts as Ctrl+Alt on some systems.
  if (event.getModifierState("AltGraph")) return false;
  if (/^(F\d+|Browser|Launch)/.test(event.key)) return true;
  // The browser's task manager, which could end the page.
  if (event.key === "Escape") return event.shiftKey;
  if (event.altKey) return event.key !== "Tab";
  return (event.ctrlKey || event.metaKey) && !EDITING.test(event.key) && !MOVING.test(event.key);
}

function isEditable(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));
}

/** Runs after every listener of the page, whenever those were added. */
function last<K extends keyof WindowEventMap>(type: K, listener: (event: WindowEventMap[K]) => void): void {
  const moveToEnd = () => {
    removeEventListener(type, listener as EventListener);
    addEventListener(type, listener as EventListener, { passive: false });
  };
  addEventListener(type, moveToEnd, { capture: true, passive: true });
}

export function keepBrowserQuiet(command: (name: string) => void, popup: (address: string) => void): void {
  const own = (event: Event, name: string | undefined) => {
    if (!name) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    command(name);
  };
  addEventListener("keydown", (event) => own(event, COMMANDS[event.key]), true);
  addEventListener("mouseup", (event) => own(event, SIDE_BUTTONS[event.button]), true);

  last("keydown", (event) => {
    if (isBrowserShortcut(event)) event.preventDefault();
  });
  last("wheel", (event) => {
    // Ctrl and the wheel would zoom the whole page, and with it the scale bar.
    if (event.ctrlKey) event.preventDefault();
  });
  last("contextmenu", (event) => {
    if (!isEditable(event.target)) event.preventDefault();
  });
  last("dragover", (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
  });
  last("drop", (event) => event.preventDefault());
  last("click", (event) => {
    const link = event.target instanceof Element ? event.target.closest("a") : null;
    if (!link?.href || !(link.target === "_blank" || event.ctrlKey || event.metaKey || event.shiftKey))
      return;
    if (!event.defaultPrevented) popup(link.href);
    event.preventDefault();
  });
  window.open = (address = "") => {
    popup(new URL(address, document.baseURI).href);
    return null;
  };
}
