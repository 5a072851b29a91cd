// Makes *.orbelle.test reachable without DNS, over http and https: a proxy in front of one TLS server with a test CA.
import { execFile } from "node:child_process";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer, type RequestListener } from "node:http";
import { createServer as createTlsServer } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { ProxyAgent } from "undici";
import { listen } from "./servers.ts";

export const DOMAIN = "orbelle.test";

export type Gateway = Awaited<ReturnType<typeof startGateway>>;

/** `sites` maps host names to their handlers; entries can be added later. Any other host is refused. */
export async function startGateway(sites: Record<string, RequestListener>) {
  const folder = await mkdtemp(join(tmpdir(), "vistrel-certificates-"));
  const { caFile, ca, ...identity } = await createCertificates(folder);
  const tlsServer = createTlsServer(identity, (request, response) =>
    sites[request.headers.host ?? ""]?.(request, response),
  );
  const tunnels: string[] = [];
  let offline = false;
  const proxy = await listen(
    createServer((request, response) => sites[request.headers.host ?? ""]?.(request, response)).on(
      "connect",
      ({ url = "" }, socket) => {
        tunnels.push(url);
        if (offline || !Object.hasOwn(sites, url.replace(/:443$/, ""))) {
          socket.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
          return;
        }
        socket.write("HTTP/1.1 200 OK\r\n\r\n");
        tlsServer.emit("connection", socket);
      },
    ),
  );
  const url = `http://127.0.0.1:${proxy.port}`;
  const dispatcher = new ProxyAgent({ uri: url, requestTls: { ca } });

  return {
    url,
    port: proxy.port,
    /** PEM file of the test CA. */
    caFile,
    /** The server's `key` and `cert`, valid for the sites and for 127.0.0.1. */
    identity,
    /** "host:port" of every CONNECT request so far. */
    tunnels,
    /** A `fetch` that reaches the sites from the test's own process. */
    fetch: (address: string | URL, init?: RequestInit) => fetch(address, { ...init, dispatcher } as object),
    setOffline(value: boolean) {
      offline = value;
      if (offline) proxy.disconnect();
    },
    async stop() {
      await dispatcher.destroy();
      await proxy.stop();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

async function createCertificates(folder: string) {
  const create = (name: string, ...options: string[]) =>
    promisify(execFile)(
      "openssl",
      [
        ..."req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 7".split(" "),
        ...["-subj", `/CN=Vistrel test ${name}`, "-keyout", `${name}.key`, "-out", `${name}.pem`, ...options],
      ],
      { cwd: folder },
    );
  await create("ca");
  await create(
    "server",
    ...["-CA", "ca.pem", "-CAkey", "ca.key", "-addext", "basicConstraints=CA:FALSE"],
    ...["-addext", `subjectAltName=DNS:*.${DOMAIN},IP:127.0.0.1`],
  );
  const read = (name: string) => readFile(join(folder, name), "utf8");
  return {
    caFile: join(folder, "ca.pem"),
    ca: await read("ca.pem"),
    key: await read("server.key"),
    cert: await read("server.pem"),
  };
}
