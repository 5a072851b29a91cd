import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";

export function authHandlers() {
  return {
    "auth:get-session": () => requireServices().cloud.getSession(),
  } satisfies Partial<Handlers>;
}
