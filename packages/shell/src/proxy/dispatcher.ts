// Connects the main process's `fetch` to the proxy settings. Loaded on first use, because undici loads slowly.
import type { LookupFunction } from "node:net";
import { Agent, type Dispatcher, ProxyAgent } from "undici";
import { startTls } from "./certificates.ts";
import type { Forwarder } from "./forwarder.ts";
import { endpoint, isAlwaysDirect } from "./rules.ts";
import { authorization, connected, type Upstream } from "./upstream.ts";

export function createDispatcher(
  upstream: Upstream,
  forwarder: Forwarder,
  lookup?: LookupFunction,
): Pick<Dispatcher, "dispatch"> {
  const open = async (target: URL) => {
    const socket = await upstream.tunnel(target, lookup);
    if (target.protocol === "http:") return socket;
    return connected(startTls(socket, endpoint(target).host), "secureConnect");
  };
  const tunnels = new Agent({
    connect: ({ protocol, host }, callback) => {
      open(new URL(`${protocol}//${host}`)).then(
        (socket) => callback(null, socket),
        (error) => callback(error, null),
      );
    },
  });
  // An unencrypted request is not tunnelled but rewritten for the proxy, which the forwarder does.
  const plain = new ProxyAgent({
    uri: forwarder.url.href,
    token: authorization(forwarder.credentials)["proxy-authorization"],
    proxyTunnel: false,
  });
  // Not `Dispatcher.compose`, which merges a response's Set-Cookie headers when used with the global `fetch`.
  return {
    dispatch(options, handler) {
      const target = new URL(String(options.origin));
      const isForwarded = target.protocol === "http:" && !isAlwaysDirect(target);
      return (isForwarded ? plain : tunnels).dispatch(options, handler);
    },
  };
}
