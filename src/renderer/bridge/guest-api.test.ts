import { expect, test, vi } from "vitest";
import { createGuestApi } from "./guest-api.ts";

function connect(invoke: (channel: string, payload?: unknown) => Promise<unknown>) {
  const listeners = new Set<{ channel: string; listener: (payload: unknown, ports: []) => void }>();
  const api = createGuestApi({
    invoke,
    on(channel, listener) {
      const entry = { channel, listener };
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
  });
  const notify = (language: string) => {
    for (const { channel, listener } of listeners) {
      if (channel === "cloud:language-changed") listener({ language }, []);
    }
  };
  return { api, notify };
}

test("the language falls back to the last known one while the main process fails", async () => {
  const { api, notify } = connect(() => Promise.reject(new Error("Not ready")));
  expect(await api.getLanguage()).toBe("en");
  notify(" DE_at");
  expect(await api.getLanguage()).toBe("de");
});

test("a subscriber gets the stored language and every change, and nothing after unsubscribing", async () => {
  const { api, notify } = connect(async () => ({ ok: true, data: { language: "sk" } }));
  const [kept, ended] = [vi.fn(), vi.fn()];
  api.onLanguageChanged(kept);
  api.onLanguageChanged(ended)();
  await api.getLanguage();
  notify("");
  expect(kept.mock.calls).toEqual([["sk"], ["en"]]);
  expect(ended).not.toHaveBeenCalled();
});
