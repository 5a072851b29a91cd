import { safeString } from "./utils.ts";

/** A browser-like User-Agent, with the program's version in place of the browser's minor version. */
export function buildOrbelleHttpUserAgent(
  options: { appVersion?: string; platform?: string; arch?: string } = {},
): string {
  const { appVersion, platform = process.platform, arch = process.arch } = options;
  const is32Bit = ["ia32", "x86"].includes(arch.trim().toLowerCase());
  const system =
    platform === "darwin"
      ? "Macintosh; Intel Mac OS X 10_15_7"
      : `Windows NT 10.0; ${is32Bit ? "Win32, x86" : "Win64; x64"}`;
  const version = safeString(appVersion) || "dev";
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/100.${version} Safari/537.36`;
}
