// Preload script of the web view: runs in every frame of the web application, before its own scripts.
import { connectToMain } from "@vistrel/shell/page";
import { createGuestApi } from "./guest-api.ts";

Object.defineProperty(globalThis, "OrbelleDesktopAPI", {
  value: Object.freeze(createGuestApi(connectToMain())),
  enumerable: true,
});
