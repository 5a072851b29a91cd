import type { FetchOptions, Network } from "@vistrel/shell";

let client: Pick<Network, "fetch"> | undefined;

/** Routes all later requests through the shell's HTTP client, which follows the proxy settings. */
export function fetchThrough(network: Pick<Network, "fetch">): void {
  client = network;
}

/** The HTTP client for all requests of the main process. */
export function networkFetch(url: string | URL, options?: FetchOptions): Promise<Response> {
  return client ? client.fetch(String(url), options) : fetch(url, options);
}
