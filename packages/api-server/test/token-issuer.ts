// Signs ID tokens with any claims, including ones that a real identity provider would never issue.
import { createServer } from "node:http";
import { exportJWK, generateKeyPair, type JWTPayload, SignJWT } from "jose";
import { listen } from "../../../test/cloud/servers.ts";

export async function startTokenIssuer() {
  // A new key pair for each start, so tokens from another issuer instance do not verify against
  // this key set.
  const { publicKey, privateKey } = await generateKeyPair("RS256");
  const keySet = JSON.stringify({ keys: [await exportJWK(publicKey)] });
  let available = true;
  // Reads the flag on each request, so setAvailable takes effect at once. The path is ignored, and
  // every request gets the key set.
  const server = createServer((_request, response) => response.writeHead(available ? 200 : 503).end(keySet));
  const { port, stop } = await listen(server);
  const issuer = "https://login.example.test/";
  const audience = "desktop";
  return {
    issuer,
    audience,
    jwksUri: `http://127.0.0.1:${port}/`,
    // The claims are spread last and replace the defaults; undefined removes one. The default
    // expiry is one hour ahead, in seconds.
    token: (claims: JWTPayload, key = privateKey) =>
      new SignJWT({ iss: issuer, aud: audience, exp: Date.now() / 1000 + 3600, ...claims })
        .setProtectedHeader({ alg: "RS256" })
        .sign(key),
    setAvailable(value: boolean) {
      available = value;
    },
    stop,
  };
}
