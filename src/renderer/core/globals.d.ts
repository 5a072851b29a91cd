import type { OrbelleDesktopAPI as Bridge } from "../../shared/contract/index.ts";

declare global {
  /** Put there by the program before the page's script runs. */
  const OrbelleDesktopAPI: Bridge;
}
