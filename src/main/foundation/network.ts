type Fetch = (input: string | URL, init?: RequestInit) => Promise<Response>;

let shellNetwork: { fetch: Fetch } | undefined;

/** From now on requests take the desktop shell's way out, which is where a proxy of the user belongs. */
export function fetchThrough(network: { fetch: Fetch }): void {
  shellNetwork = network;
}

/** The one way in which the main process makes its own HTTP requests. */
export function networkFetch(input: string | URL, init?: RequestInit): Promise<Response> {
  return shellNetwork ? shellNetwork.fetch(String(input), init) : fetch(input, init);
}
