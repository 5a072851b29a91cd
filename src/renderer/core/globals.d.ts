import type { OrbelleDesktopAPI as Bridge } from "../../shared/contract/index.ts";

declare global {
  /** Defined by the preload script before the page's script runs. */
  const OrbelleDesktopAPI: Bridge;
}
