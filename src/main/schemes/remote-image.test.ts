/*
 * Checks which remote images are refused and at what point: before a connection, at a redirect, by
 * the response headers or while the body is read. Most cases pass in their own fetch function, so
 * no network is involved and the test can see whether a request was made at all. DNS is mocked for
 * the whole module, which lets one case change a name's address between the first check and the
 * connection.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { ShellProxy } from "../../../packages/shell/src/proxy/proxy.ts";
import { fetchThrough } from "../foundation/network.ts";
import { resolveAvatarProxyResponse, resolveImageProxyResponse } from "./remote-image.ts";

/**
 * The mock factory below is moved above the imports, so the function it returns has to be created
 * there too.
 */
const lookup = vi.hoisted(() => vi.fn());
vi.mock("node:dns/promises", () => ({ lookup }));
afterEach(() => vi.clearAllMocks());

/**
 * This signal is never aborted, so a refusal comes from the checks and not from a timeout.
 */
const options = { headers: {}, signal: new AbortController().signal };
const image = (body: string | Uint8Array | ReadableStream = "png", headers: Record<string, string> = {}) =>
  new Response(body as string, { headers: { "content-type": "image/png", ...headers } });

test.each([
  ["https://localhost/", "Blocked local avatar host"],
  ["https://cam.localhost/", "Blocked local avatar host"],
  ["https://10.0.0.1/", "Blocked private avatar host"],
  ["https://2130706433/", "Blocked private avatar host"],
  ["https://100.64.0.1/", "Blocked private avatar host"],
  ["https://[::1]/", "Blocked private avatar host"],
  ["https://[::ffff:127.0.0.1]/", "Blocked private avatar host"],
  ["https://[fe80::1]/", "Blocked private avatar host"],
  ["http://8.8.8.8/", "Unsupported avatar protocol"],
  [null, "Missing avatar URL"],
])("the avatar address %s is refused before any connection", async (address, message) => {
  const fetch = vi.fn();
  await expect(resolveAvatarProxyResponse(address, options, fetch)).rejects.toThrow(message);
  expect(fetch).not.toHaveBeenCalled();
});

test("one private address behind a name is enough to refuse it", async () => {
  lookup.mockResolvedValue([
    { address: "8.8.8.8", family: 4 },
    { address: "::ffff:192.168.1.1", family: 6 },
  ]);
  await expect(resolveAvatarProxyResponse("https://avatar.example/", options)).rejects.toThrow(
    "Blocked private avatar host",
  );
});

test("a redirect cannot lead an avatar into the user's network", async () => {
  // Any second request would get a valid image, so a missed check would show as a success.
  const fetch = vi.fn(async (url: URL) =>
    url.host === "8.8.8.8"
      ? new Response(null, { status: 302, headers: { location: "https://192.168.1.1/admin" } })
      : image(),
  );
  await expect(resolveAvatarProxyResponse("https://8.8.8.8/", options, fetch)).rejects.toThrow(
    "Blocked private avatar host",
  );
  expect(fetch).toHaveBeenCalledOnce();
});

// The declared size is one byte over the limit with a body of one byte, so only the header can
// cause that refusal. The real size comes without a Content-Length header, so only counting can
// find it.
test.each([
  ["a page", () => image("x", { "content-type": "text/html" }), "Avatar response is not an image"],
  ["a failure", () => new Response("", { status: 404 }), "Avatar fetch failed: 404"],
  ["a declared size", () => image("x", { "content-length": "2000001" }), "Avatar image is too large"],
  ["a real size", () => image(new Uint8Array(2_000_001)), "Avatar image is too large"],
])("%s that does not fit an avatar is refused", async (_, answer, message) => {
  await expect(resolveAvatarProxyResponse("https://8.8.8.8/", options, async () => answer())).rejects.toThrow(
    message,
  );
});

test("a name that turns private after the first check is not connected to", async () => {
  // The check before the request uses up this answer, and the connection's own lookup gets the
  // next one.
  lookup.mockResolvedValueOnce([{ address: "8.8.8.8", family: 4 }]);
  lookup.mockResolvedValueOnce([{ address: "127.0.0.1", family: 4 }]);
  const proxy = new ShellProxy();
  await proxy.start();
  onTestFinished(() => proxy.stop());
  proxy.configure({ mode: "direct" });
  fetchThrough(proxy);
  await expect(resolveAvatarProxyResponse("https://avatar.example/", options)).rejects.toThrow(
    "Blocked private avatar host",
  );
  expect(lookup).toHaveBeenCalledTimes(2);
});

test("an image that never ends is dropped at the limit", async () => {
  const chunk = new Uint8Array(1024 * 1024);
  let sent = 0;
  const cancelled = vi.fn();
  const endless = new ReadableStream({
    pull(controller) {
      sent += 1;
      controller.enqueue(chunk);
    },
    cancel: cancelled,
  });
  const request = resolveImageProxyResponse("https://10.0.0.1/a", async () => image(endless), options);
  await expect(request).rejects.toThrow("Image is too large");
  // Chunks are 1 MiB, so the 21st exceeds the limit of 20 MiB. The margin leaves room for chunks
  // that the stream queues ahead.
  expect(sent).toBeLessThan(25);
  expect(cancelled).toHaveBeenCalled();
});

test("a submission image may be hosted in the user's network, up to exactly the limit", async () => {
  const body = new Uint8Array(20 * 1024 * 1024);
  // Without a Content-Type header the result falls back to the default type, `image/jpeg`.
  const fetch = async () => new Response(body);
  const found = await resolveImageProxyResponse("https://10.0.0.1/a.jpg", fetch, options);
  expect([found.contentType, found.body.byteLength]).toEqual(["image/jpeg", body.byteLength]);
});
