import type { FetchOptions, Network } from "@vistrel/shell";

let client: Pick<Network, "fetch"> | undefined;

/** Routes all later requests through the shell's HTTP client, which follows the proxy settings. */
export function fetchThrough(network: Pick<Network, "fetch">): void {
  client = network;
}

/** The origins of the program's own servers that are down. */
const downOrigins = new Set<string>();

/**
 * Call when a server of this program stops, before its port is free. Another user's program could listen on that port
 * and receive the session token, so requests fail until the server is back.
 */
export function setServerDown(origin: string, isDown: boolean): void {
  if (isDown) downOrigins.add(origin);
  else downOrigins.delete(origin);
}

/** Fails like a request to a port on which nobody listens. */
export function requireServer(url: string | URL): void {
  if (!downOrigins.has(new URL(url).origin)) return;
  throw new TypeError("fetch failed", { cause: Object.assign(new Error(), { code: "ECONNREFUSED" }) });
}

/** The HTTP client for all requests of the main process. */
export async function networkFetch(url: string | URL, options?: FetchOptions): Promise<Response> {
  requireServer(url);
  return client ? client.fetch(String(url), options) : fetch(url, options);
}
