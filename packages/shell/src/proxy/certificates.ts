import { readFileSync } from "node:fs";
import { isIP, type Socket } from "node:net";
import { connect, createSecureContext, rootCertificates, type SecureContext, type TLSSocket } from "node:tls";

/** Debian and Fedora. Node.js ignores these, but a hospital's inspecting proxy has its CA installed there. */
const SYSTEM_BUNDLES = ["/etc/ssl/certs/ca-certificates.crt", "/etc/pki/tls/certs/ca-bundle.crt"];

let secureContext: SecureContext | undefined;

/** Starts TLS on an open connection to `host`. Emits "secureConnect" once the certificate is verified. */
export function startTls(socket: Socket, host: string): TLSSocket {
  secureContext ??= createSecureContext({ ca: trustedCertificates() });
  return connect({ socket, host, servername: isIP(host) ? undefined : host, secureContext });
}

function trustedCertificates(): string[] {
  // Passing `ca` replaces the default list, which includes NODE_EXTRA_CA_CERTS.
  const bundles = [...SYSTEM_BUNDLES, process.env.NODE_EXTRA_CA_CERTS ?? ""].flatMap((path) => {
    try {
      return readFileSync(path, "utf8");
    } catch {
      return [];
    }
  });
  return [...rootCertificates, ...bundles];
}
