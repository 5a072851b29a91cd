/** Defined by the bundler (scripts/build.mjs), so undefined when tests run the sources. */
declare const BUILD_EMBEDDED_TEXTS: { appConfig: string; localApiConfig: string } | undefined;

/** JSON texts from `npm run package -- --config FILE`. A text that does not begin with "{" embeds nothing. */
export const EMBEDDED_TEXTS =
  typeof BUILD_EMBEDDED_TEXTS === "undefined" ? { appConfig: "", localApiConfig: "" } : BUILD_EMBEDDED_TEXTS;

export function getEmbeddedAppConfig(): object | undefined {
  return parseEmbedded(EMBEDDED_TEXTS.appConfig, "app config");
}

/** The template of the local API's configuration, used in place of a template file. */
export function getEmbeddedLocalApiConfig(): object | undefined {
  return parseEmbedded(EMBEDDED_TEXTS.localApiConfig, "local API config");
}

function parseEmbedded(text: string, label: string): object | undefined {
  if (!text.trim().startsWith("{")) return undefined;
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`Invalid embedded ${label} JSON: ${(error as Error).message}`, { cause: error });
  }
}
