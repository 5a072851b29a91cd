import type { Cookie } from "@vistrel/shell";

/** Parses a Set-Cookie header. Null if the header only removes a cookie. */
export function parseSetCookie(header: string): Cookie | null {
  const [pair, ...attributes] = header.split(";").map((part) => {
    const [name = "", ...value] = part.split("=");
    return { name: name.trim(), value: value.join("=").trim() };
  });
  const attribute = (wanted: string) =>
    attributes.findLast(({ name }) => name.toLowerCase() === wanted)?.value;
  const maxAge = attribute("max-age");
  const expires = maxAge ? Date.now() / 1000 + Number(maxAge) : Date.parse(attribute("expires") ?? "") / 1000;
  if (!pair?.value || expires <= Date.now() / 1000) return null;

  const domain = attribute("domain")?.replace(/^\./, "").toLowerCase();
  const path = attribute("path");
  const sameSite = attribute("samesite")?.toLowerCase();
  return {
    ...pair,
    ...(domain && { domain: `.${domain}` }),
    path: path?.startsWith("/") ? path : "/",
    httpOnly: attribute("httponly") !== undefined,
    sameSite: (["Strict", "None"] as const).find((mode) => mode.toLowerCase() === sameSite) ?? "Lax",
    ...(expires && { expires }),
  };
}
