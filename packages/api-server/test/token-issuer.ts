// Signs ID tokens with any claims, including ones that a real identity provider would never issue.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { exportJWK, generateKeyPair, type JWTPayload, SignJWT } from "jose";

export async function startTokenIssuer() {
  const { publicKey, privateKey } = await generateKeyPair("RS256");
  const keySet = JSON.stringify({ keys: [await exportJWK(publicKey)] });
  let available = true;
  const server = createServer((_request, response) => response.writeHead(available ? 200 : 503).end(keySet));
  await once(server.listen(0, "127.0.0.1"), "listening");
  const issuer = "https://login.example.test/";
  const audience = "desktop";
  return {
    issuer,
    audience,
    jwksUri: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    token: (claims: JWTPayload, key = privateKey) =>
      new SignJWT({ iss: issuer, aud: audience, exp: Date.now() / 1000 + 3600, ...claims })
        .setProtectedHeader({ alg: "RS256" })
        .sign(key),
    setAvailable(value: boolean) {
      available = value;
    },
    stop: () => void server.close(),
  };
}
