import type { MainConnection } from "@vistrel/shell/page";
import type { GuestEvents, GuestRequestChannel, IpcResult } from "../../shared/contract/index.ts";

type Settings = { language?: unknown };

/** "de-AT" becomes "de". */
const normalizeLanguage = (value: unknown) =>
  String(value ?? "")
    .trim()
    .toLowerCase()
    .split(/[-_]/)[0] || "en";

/** The bridge object of the web application. Requests resolve to the main process's result envelope. */
export function createGuestApi(main: Pick<MainConnection, "invoke" | "on">) {
  const ask = (channel: GuestRequestChannel, payload?: unknown) => main.invoke(channel, payload);
  const on = (channel: keyof GuestEvents, listener: (payload: unknown) => void) => main.on(channel, listener);

  let language = "en";
  on("cloud:language-changed", (notice) => {
    language = normalizeLanguage((notice as Settings | undefined)?.language);
  });

  async function askSettings(channel: "settings:get" | "settings:update", patch?: Settings) {
    const result = (await ask(channel, patch)) as IpcResult<Settings>;
    if (result.ok && result.data?.language) language = normalizeLanguage(result.data.language);
    return result;
  }

  async function getLanguage() {
    await askSettings("settings:get").catch(() => {});
    return language;
  }

  return {
    triggerLogin: () => ask("auth:trigger-login"),
    logout: () => ask("auth:logout"),
    getLanguage,
    setLanguage: (wanted: unknown) => askSettings("settings:update", { language: normalizeLanguage(wanted) }),
    onLanguageChanged(callback: (language: string) => void) {
      let active = true;
      const stop = on("cloud:language-changed", () => callback(language));
      void getLanguage().then((current) => active && callback(current));
      return () => {
        active = false;
        stop();
      };
    },
    createCapillaroscopyWithCamera: (request: unknown) =>
      ask("ui:create-capillaroscopy-with-camera", request),
    loadCapillaroscopyWithCamera: (request: unknown) => ask("ui:load-capillaroscopy-with-camera", request),
    onNavigate: (callback: (route: string) => void) =>
      on("cloud:navigate", (route) => callback(String(route ?? ""))),
    reportNavigation: (report: unknown) => ask("cloud:view:navigation-complete", report),
  };
}
