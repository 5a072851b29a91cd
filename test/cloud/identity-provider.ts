// A real OpenID Connect provider, whose sign-in page has a button for each test user.
import { generateKeyPairSync, randomBytes, sign } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import Provider from "oidc-provider";
import { listen } from "./servers.ts";

/**
 * Registered as the provider's single client and used as `aud` of the tokens that `tokenFor`
 * signs, so both kinds of token name the same audience.
 */
export const CLIENT_ID = "vistrel-test-client";
/**
 * Appears both in the published key set and in the header of the tokens from `tokenFor`. A
 * verifier that looks a key up by `kid` finds it only while the two agree.
 */
const KEY_ID = "test-key";
const DAY_SECONDS = 86_400;

/** The key is also the subject of the user's tokens. */
export const USERS = {
  eva: { email: "eva.berg@clinic.test", name: "Eva Berg" },
  max: { email: "max.novak@clinic.test", name: "Max Novák" },
};
export type TestUser = keyof typeof USERS;

/**
 * Both the provider and `tokenFor` sign with one RSA key, made anew on each call, so a token
 * verifies only against the `jwksUri` of the instance that issued it.
 */
export async function startIdentityProvider(issuer: string, redirectUri: string) {
  const { privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
  // With `conformIdTokenClaims` off, the ID token itself carries the email and name, even though
  // the client also gets an access token that could fetch them.
  const provider = new Provider(issuer, {
    clients: [{ client_id: CLIENT_ID, token_endpoint_auth_method: "none", redirect_uris: [redirectUri] }],
    routes: { authorization: "/authorize", token: "/oauth/token" },
    claims: { email: ["email"], profile: ["name"] },
    conformIdTokenClaims: false,
    jwks: { keys: [{ ...privateKey.export({ format: "jwk" }), kid: KEY_ID }] },
    cookies: { keys: [randomBytes(32).toString("hex")] },
    features: { devInteractions: { enabled: false } },
    ttl: {
      AccessToken: DAY_SECONDS,
      Grant: DAY_SECONDS,
      IdToken: DAY_SECONDS,
      Interaction: 600,
      Session: 600,
    },
    // An unknown `sub` is still accepted: spreading `undefined` adds nothing, so its claims are
    // `sub` alone.
    findAccount: (_context, sub) => ({ accountId: sub, claims: () => ({ sub, ...USERS[sub as TestUser] }) }),
  });
  const serveProvider = provider.callback();

  async function serveSignInPage(request: IncomingMessage, response: ServerResponse) {
    if (request.method === "GET") {
      const buttons = Object.entries(USERS).map(
        ([id, { name }]) => `<button name=user value=${id}>${name}</button>`,
      );
      response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" });
      response.end(
        `<!doctype html><title>Sign in</title><form method=post>Sign in as ${buttons.join(" ")}</form>`,
      );
      return;
    }
    const accountId = new URLSearchParams(await text(request)).get("user") ?? "";
    // Saving the grant here and passing its id as the consent result settles login and consent in
    // one form post, so no separate consent page is needed.
    const grant = new provider.Grant({ accountId, clientId: CLIENT_ID });
    grant.addOIDCScope("openid profile email");
    const consent = { grantId: await grant.save() };
    await provider.interactionFinished(request, response, { login: { accountId }, consent });
  }

  const handler = (request: IncomingMessage, response: ServerResponse) => {
    // The provider sends the browser to a path below /interaction/ when it needs a sign-in; with
    // `devInteractions` disabled, that page has to come from here.
    const serve = request.url?.startsWith("/interaction/") ? serveSignInPage : serveProvider;
    serve(request, response).catch((error) => response.writeHead(400).end(String(error)));
  };
  // The API fetches the signing keys without TLS or the gateway.
  const loopback = await listen(createServer(handler));

  return {
    handler,
    jwksUri: `http://127.0.0.1:${loopback.port}/jwks`,
    stop: loopback.stop,

    /** An ID token as a sign-in would give it. `claims` override its own, such as `exp`. */
    tokenFor(user: TestUser, claims: object = {}): string {
      // JWT times are whole seconds, while `Date.now()` counts milliseconds.
      const iat = Math.floor(Date.now() / 1000);
      const own = { iss: issuer, aud: CLIENT_ID, sub: user, iat, exp: iat + DAY_SECONDS, ...USERS[user] };
      // The signature covers exactly this "header.payload" text. `claims` is spread last, so `{
      // exp: 0 }` replaces the computed expiry and yields an expired token with a valid signature.
      const signed = [
        { alg: "RS256", kid: KEY_ID },
        { ...own, ...claims },
      ]
        .map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"))
        .join(".");
      return `${signed}.${sign("sha256", Buffer.from(signed), privateKey).toString("base64url")}`;
    },
  };
}

/** Does what a user does in the browser. Returns the URL to which the provider finally redirects. */
export async function authorize(
  fetch: (url: URL, init: RequestInit) => Promise<Response>,
  authorizeUrl: string,
  user: TestUser,
): Promise<URL> {
  // Keyed by cookie name, so a later value replaces the earlier one: "a=1; path=/" is stored under
  // "a" as "a=1", ready to be sent back.
  const cookies = new Map<string, string>();
  let url = new URL(authorizeUrl);
  const { origin } = url;
  // Ends at the first redirect to another origin, which is returned without being fetched, so the
  // code in its query stays unused for the caller.
  while (url.origin === origin) {
    // Redirects are followed by hand because each hop may set cookies that the next one needs, and
    // the last URL must not be requested.
    const response = await fetch(url, {
      ...(url.pathname.startsWith("/interaction/") && {
        method: "POST",
        body: new URLSearchParams({ user }),
      }),
      headers: { cookie: [...cookies.values()].join("; ") },
      redirect: "manual",
    });
    for (const line of response.headers.getSetCookie()) cookies.set(line.split("=")[0]!, line.split(";")[0]!);
    const body = await response.text();
    const location = response.headers.get("location");
    if (!location) throw new Error(`The sign-in stopped with HTTP ${response.status}: ${body}`);
    url = new URL(location, url);
  }
  return url;
}
