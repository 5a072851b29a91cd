import { expect, it, vi } from "vitest";
import { fallbackAvatarDataUrl, fileUrlFromPath, imageUrlFromRemote } from "./addresses.ts";

it("a path is encoded so that it reaches the main process unchanged", () => {
  const path = "/home/Zoë/a b#1?&+%.jpeg";
  expect(new URL(fileUrlFromPath(path), "orbelle://app").searchParams.get("path")).toBe(path);
});

it.each([
  ["https://web.vistrel.localhost:8443/api/image/7", true],
  ["http://127.0.0.1:5000/7", true],
  ["https://web.vistrel.localhost.example.com/7", false],
  ["https://cdn.example.com/7?sign=a&b", false],
  ["no address", false],
])("the image at %s keeps its URL: %s", (address, kept) => {
  vi.stubGlobal("location", { origin: "https://page.test" });
  const proxied = `https://page.test/_image_?url=${encodeURIComponent(address)}`;
  expect(imageUrlFromRemote(address)).toBe(kept ? address : proxied);
});

it.each([
  ["Elena Novák", "e@k.example", "EL"],
  ["", "e.novak@k.example", "EN"],
  ["Ž", "", "U"],
])("the initials of %s, %s are %s", (name, email, initials) => {
  expect(decodeURIComponent(fallbackAvatarDataUrl(name, email))).toContain(`>${initials}</text>`);
});
