/*
 * Downloads an image over HTTPS into memory and throws if the address, status, type or size does
 * not fit. Submission images and avatars share one download routine and differ in their limits,
 * messages and default type. Avatars also pass through a redirect loop that checks each target
 * before requesting it. Their default fetch checks the addresses behind a name as well, once
 * before the request and again when a direct connection looks the name up.
 */
import type { LookupAddress } from "node:dns";
import { lookup } from "node:dns/promises";
import { isIP, type LookupFunction } from "node:net";
import { networkFetch } from "../foundation/network.ts";
import { isPrivateOrLocalIpAddress } from "./public-address.ts";

interface RemoteImage {
  body: Buffer;
  contentType: string;
}

interface FetchOptions {
  headers: Record<string, string>;
  signal: AbortSignal;
}
/**
 * For avatars this function must hand redirects back instead of following them, or the targets
 * would escape the check in `followPublicRedirects`.
 */
type Fetch = (url: URL, options: FetchOptions) => Promise<Response>;

interface ImageKind {
  label: string;
  tooLarge: string;
  maxBytes: number;
  defaultType: string;
}

const MAX_AVATAR_PROXY_BYTES = 2_000_000;
const MAX_IMAGE_PROXY_BYTES = 20 * 1024 * 1024;

const AVATAR: ImageKind = {
  label: "Avatar",
  tooLarge: "Avatar image is too large",
  maxBytes: MAX_AVATAR_PROXY_BYTES,
  defaultType: "image/png",
};
const IMAGE: ImageKind = {
  label: "Image",
  tooLarge: "Image is too large",
  maxBytes: MAX_IMAGE_PROXY_BYTES,
  defaultType: "image/jpeg",
};

async function fetchRemoteImage(
  kind: ImageKind,
  address: string | null,
  fetch: Fetch,
  options: FetchOptions,
): Promise<RemoteImage> {
  const name = kind.label.toLowerCase();
  if (!address) throw new Error(`Missing ${name} URL`);
  const url = new URL(address);
  if (url.protocol !== "https:") throw new Error(`Unsupported ${name} protocol`);
  const response = await fetch(url, options);
  try {
    if (!response.ok) throw new Error(`${kind.label} fetch failed: ${response.status}`);
    const contentType = response.headers.get("content-type") || kind.defaultType;
    if (!/^image\//i.test(contentType)) throw new Error(`${kind.label} response is not an image`);
    // A missing header counts as 0 and an unreadable one as NaN. Neither is greater than the
    // limit, so the count below decides.
    if (Number(response.headers.get("content-length")) > kind.maxBytes) throw new Error(kind.tooLarge);
    const chunks: Uint8Array[] = [];
    let size = 0;
    // Throwing inside this loop also cancels the stream, so an endless body stops arriving.
    for await (const chunk of response.body ?? []) {
      size += chunk.byteLength;
      // Content-Length can be missing or wrong.
      if (size > kind.maxBytes) throw new Error(kind.tooLarge);
      chunks.push(chunk);
    }
    return { body: Buffer.concat(chunks), contentType };
  } finally {
    // A response refused by its status or headers still has an unread body, which would hold on to
    // the connection. Once the loop has started reading, `bodyUsed` is true and the loop ends the
    // stream itself.
    if (!response.bodyUsed) await response.body?.cancel();
  }
}

/** Accepts any HTTPS URL: submission images can be hosted in the user's own network. */
export const resolveImageProxyResponse = (address: string | null, fetch: Fetch, options: FetchOptions) =>
  fetchRemoteImage(IMAGE, address, fetch, options);

/** The avatar URL comes from the identity provider and must not reach the user's network (SSRF). */
export const resolveAvatarProxyResponse = (
  address: string | null,
  options: FetchOptions,
  fetch: Fetch = getFromPublicHost,
) => fetchRemoteImage(AVATAR, address, (url, init) => followPublicRedirects(url, init, fetch), options);

const MAX_REDIRECTS = 5;

async function followPublicRedirects(url: URL, options: FetchOptions, fetch: Fetch): Promise<Response> {
  // Hop 0 is the original address, so five redirects allow six requests.
  for (let hop = 0, target = url; hop <= MAX_REDIRECTS; hop++) {
    if (target.protocol !== "https:") throw new Error("Unsupported avatar protocol");
    assertPublicAvatarTarget(target.hostname);
    const response = await fetch(target, options);
    const location = response.headers.get("location");
    // A 3xx answer without a Location header is returned as it is, and the caller then refuses it
    // because its status is not ok.
    if (response.status < 300 || response.status > 399 || !location) return response;
    await response.body?.cancel();
    target = new URL(location, target);
  }
  throw new Error("Avatar fetch failed: too many redirects");
}

function assertPublicAvatarTarget(hostname: string): void {
  // The hostname of an IPv6 URL keeps its brackets, which `isIP` does not accept: `[::1]` becomes
  // `::1`.
  const host = hostname.toLowerCase().replace(/^\[(.*)\]$/, "$1");
  if (!host || host === "localhost" || host.endsWith(".localhost")) {
    throw new Error("Blocked local avatar host");
  }
  // The `isIP` test comes first because `isPrivateOrLocalIpAddress` returns true for anything that
  // is not an IP address, so every name would be refused.
  if (isIP(host) && isPrivateOrLocalIpAddress(host)) throw new Error("Blocked private avatar host");
}

/**
 * One private address refuses the whole list. An empty list passes, which is how a failed early
 * lookup lets the request go on.
 */
function assertPublicAddresses(addresses: LookupAddress[]): void {
  if (addresses.some(({ address }) => isPrivateOrLocalIpAddress(address))) {
    throw new Error("Blocked private avatar host");
  }
}

/** A direct connection uses the same IP addresses that were checked, which prevents DNS rebinding. */
const lookupPublic: LookupFunction = (hostname, options, callback) => {
  // Asks for all addresses even if the caller wants one, so that a private address further down
  // the list is still found.
  lookup(hostname, { all: true })
    .then((addresses) => {
      assertPublicAddresses(addresses);
      if (options.all) callback(null, addresses);
      else callback(null, addresses[0]!.address, addresses[0]!.family);
    })
    .catch((error: NodeJS.ErrnoException) => callback(error, []));
};

async function getFromPublicHost(url: URL, options: FetchOptions): Promise<Response> {
  // A proxy resolves the name itself, so check it beforehand. Behind a proxy, public names often do not resolve here.
  assertPublicAddresses(await lookup(url.hostname, { all: true }).catch(() => []));
  return networkFetch(url, { ...options, redirect: "manual", lookup: lookupPublic });
}
