import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";

export function proxyHandlers() {
  return {
    "proxy:get": () => requireServices().proxy.getSettings(),
  } satisfies Partial<Handlers>;
}
