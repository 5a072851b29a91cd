// The page's side of the IPC channel to the main process. Preload (bridge) scripts are built on it.
import { suppressBrowserDefaults } from "./browser-defaults.ts";
import { overrideGuestDefaults, savePdf } from "./guest-defaults.ts";
import { openPortTo } from "./port.ts";
import { decodeText, encodeText, type FromPage, PAGE_TO_SHELL, SHELL_TO_PAGE, type ToPage } from "./wire.ts";

export { EMPTY_GUEST_URL } from "./wire.ts";

export interface MainConnection {
  /** Sends a request. Resolves with the handler's result, or rejects with its error. */
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  /** Sends a one-way message, which has no response. */
  send(channel: string, payload?: unknown): void;
  /** Subscribes to an event channel. `ports` holds the message port if the main process opened one on that channel. */
  on(channel: string, listener: EventListener): () => void;
}

type EventListener = (payload: unknown, ports: readonly MessagePort[]) => void;

interface PendingRequest {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

function toBase64(bytes: Uint8Array): string {
  let text = "";
  // Convert in chunks: too many arguments would overflow the stack.
  for (let at = 0; at < bytes.length; at += 32768) {
    text += String.fromCharCode(...bytes.subarray(at, at + 32768));
  }
  return btoa(text);
}

function fromBase64(text: string): Uint8Array {
  const letters = atob(text);
  const bytes = new Uint8Array(letters.length);
  // Live frames can take this path. `Uint8Array.from` is fifteen times slower and would block the page.
  for (let at = 0; at < bytes.length; at++) bytes[at] = letters.charCodeAt(at);
  return bytes;
}

/** Must be called once, before the page's scripts run. */
export function connectToMain(): MainConnection {
  const world = globalThis as unknown as Record<string, unknown>;
  const postText = world[PAGE_TO_SHELL] as (text: string) => void;
  delete world[PAGE_TO_SHELL];
  const post = (message: FromPage) => postText(encodeText(message, toBase64));

  const waiting = new Map<number, PendingRequest>();
  const listeners = new Map<string, Set<EventListener>>();
  let lastId = 0;

  function receive(text: string): void {
    const message = decodeText(text, fromBase64) as ToPage;
    if (message.kind === "event") {
      const { port: address } = message;
      const ports = address
        ? [openPortTo(address, (message) => post({ kind: "port", address, message }))]
        : [];
      for (const listener of [...(listeners.get(message.channel) ?? [])]) {
        try {
          listener(message.payload, ports);
        } catch (error) {
          // A listener that throws must not prevent the others from running.
          reportError(error);
        }
      }
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === "answer") request?.resolve(message.value);
    else request?.reject(Object.assign(new Error(message.message), { name: message.name }));
  }
  Object.defineProperty(world, SHELL_TO_PAGE, { value: receive });

  const command = (name: string) => post({ kind: "command", name });
  suppressBrowserDefaults(command, (address) => {
    if (!savePdf(address)) post({ kind: "popup", address });
  });
  if (self !== top) overrideGuestDefaults(command, (address) => post({ kind: "external-link", address }));
  const reportChange = () => post({ kind: "window-changed" });
  document.addEventListener("visibilitychange", reportChange);
  addEventListener("focus", () => post({ kind: "focus" }));
  let settled = 0;
  addEventListener("resize", () => {
    clearTimeout(settled);
    settled = setTimeout(reportChange, 200);
  });
  // Forces a beforeunload prompt, which the shell intercepts and emits as the window's "close" event.
  if (self === top) addEventListener("beforeunload", (event) => event.preventDefault());

  return {
    invoke(channel, payload) {
      return new Promise((resolve, reject) => {
        const id = ++lastId;
        waiting.set(id, { resolve, reject });
        post({ kind: "invoke", id, channel, payload });
      });
    },
    send(channel, payload) {
      post({ kind: "send", channel, payload });
    },
    on(channel, listener) {
      // The wrapper lets the same function be subscribed, and unsubscribed, twice.
      const own: EventListener = (payload, ports) => listener(payload, ports);
      const channelListeners = listeners.get(channel) ?? new Set();
      listeners.set(channel, channelListeners.add(own));
      return () => channelListeners.delete(own);
    },
  };
}

/**
 * Delivers a port to the page's scripts as a window "message" event. The port is not transferred, because a
 * transferred port would not receive the "close" event from the main process.
 */
export function postToPage(data: unknown, port: MessagePort): void {
  dispatchEvent(
    new MessageEvent("message", { data, ports: [port], source: window, origin: location.origin }),
  );
}
