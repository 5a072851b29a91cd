// Runs before the page's own scripts, in every page that the main window loads.
import { connectToMain, postToPage } from "@vistrel/shell/page";
import { BRIDGE_MEMBERS, PREVIEW_PORT_CHANNEL } from "../../shared/contract/index.ts";

const main = connectToMain();

type Member = (argument?: unknown) => unknown;

function build({ kind, channel }: (typeof BRIDGE_MEMBERS)[keyof typeof BRIDGE_MEMBERS]): Member {
  switch (kind) {
    case "request":
      return (payload) => main.invoke(channel, payload);
    case "event":
      return (callback) => main.on(channel, (payload) => (callback as Member)(payload));
    case "one-way":
      return () => main.send(channel);
  }
}

const api = Object.fromEntries(Object.entries(BRIDGE_MEMBERS).map(([name, member]) => [name, build(member)]));
Object.defineProperty(globalThis, "OrbelleDesktopAPI", { value: Object.freeze(api), enumerable: true });

// The page receives the port as a window message.
main.on(PREVIEW_PORT_CHANNEL, (_payload, [port]) => {
  if (port) postToPage(PREVIEW_PORT_CHANNEL, port);
});
