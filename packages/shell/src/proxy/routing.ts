import type { ProxyConfig } from "../api.ts";
import { DIRECT, isAlwaysDirect, isBypassed, parseProxy, parseRoute, type Route } from "./rules.ts";
import { readSystemSettings, type SystemSettings } from "./system-settings.ts";

/** The system's settings change without notice, for example when a laptop joins another network. */
const SYSTEM_SETTINGS_MAX_AGE_MS = 60_000;

export type Router = (target: URL) => Promise<Route>;

/** Throws for an unusable configuration. */
export function createRouter(config: ProxyConfig): Router {
  const route = config.mode === "system" ? systemRouter() : staticRouter(manualSettings(config));
  return async (target) => (isAlwaysDirect(target) ? DIRECT : route(target));
}

function manualSettings(config: ProxyConfig): SystemSettings {
  if (config.mode !== "fixed_servers") return {};
  const proxy = parseProxy(config.proxyRules);
  if (!proxy) throw new Error("The proxy URL is invalid");
  return { http: proxy, https: proxy, bypass: config.proxyBypassRules.split(",") };
}

function staticRouter({ http = null, https = null, bypass = [] }: SystemSettings): Router {
  return async (target) =>
    isBypassed(target, bypass) ? DIRECT : [target.protocol === "http:" ? http : https];
}

function systemRouter(): Router {
  let current: Promise<Router>;
  let expiresAt = 0;
  return async (target) => {
    if (performance.now() >= expiresAt) {
      expiresAt = performance.now() + SYSTEM_SETTINGS_MAX_AGE_MS;
      current = readSystemSettings().then((settings) =>
        settings.pacUrl ? pacRouter(settings.pacUrl) : staticRouter(settings),
      );
    }
    return (await current)(target);
  };
}

async function pacRouter(pacUrl: string): Promise<Router> {
  const { loadPacScript } = await import("./pac-script.ts");
  const findProxy = await loadPacScript(pacUrl);
  return async (target) => parseRoute(await findProxy(target));
}
