/** A build may put JSON objects here; a text that does not begin with "{" embeds nothing. */
export const EMBEDDED_TEXTS = { appConfig: "", localApiConfig: "" };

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
