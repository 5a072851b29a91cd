// The identity provider's authorization code flow with PKCE (RFC 7636).
import { createHash, randomBytes } from "node:crypto";
import { AUTH_CALLBACK_HOST } from "../../../shared/constants.ts";
import type { AppConfig } from "../../../shared/contract/index.ts";
import { isRecord, safeString } from "../../foundation/utils.ts";
import { fetchWithTimeout } from "../api/http.ts";

const NATIVE_AUTH_CALLBACK = new URL(`orbelle://${AUTH_CALLBACK_HOST}/callback`);

type Auth0Config = Pick<AppConfig, "auth0Domain" | "auth0ClientId" | "auth0RedirectUri">;

/** The state of one sign-in between opening the system browser and the callback. Never stored. */
export interface Auth0Flow {
  verifier: string;
  challenge: string;
  state: string;
  authorizeUrl: string;
  redirectUri: string;
}

export function createAuth0Flow(config: Auth0Config): Auth0Flow {
  const { auth0Domain, auth0ClientId, auth0RedirectUri: redirectUri } = config;
  if (!auth0Domain || !auth0ClientId || !redirectUri) {
    throw new Error("Auth0 configuration is missing (auth0Domain/auth0ClientId/auth0RedirectUri)");
  }
  const verifier = randomBytes(32).toString("base64url");
  const challenge = createHash("sha256").update(verifier).digest("base64url");
  const state = randomBytes(8).toString("hex");
  const query = new URLSearchParams({
    client_id: auth0ClientId,
    response_type: "code",
    code_challenge_method: "S256",
    code_challenge: challenge,
    scope: "openid profile email",
    state,
    redirect_uri: redirectUri,
    // Clinic computers are shared, so the browser's own session must not sign the next user in.
    prompt: "login",
  });
  return {
    verifier,
    challenge,
    state,
    authorizeUrl: `https://${auth0Domain}/authorize?${query}`,
    redirectUri,
  };
}

/** Checks the callback and exchanges its code for the ID token, which the API accepts as bearer token. */
export async function exchangeAuth0Code(
  config: Auth0Config,
  flow: Auth0Flow,
  callbackUrl: string,
): Promise<string> {
  const code = readCallbackCode(flow, new URL(callbackUrl));
  if (!config.auth0Domain || !config.auth0ClientId) {
    throw new Error("Auth0 configuration is missing (auth0Domain/auth0ClientId)");
  }
  const response = await fetchWithTimeout(`https://${config.auth0Domain}/oauth/token`, {
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams({
      grant_type: "authorization_code",
      client_id: config.auth0ClientId,
      code_verifier: flow.verifier,
      code,
      redirect_uri: flow.redirectUri,
    }),
  });
  if (!response.ok) {
    const reason = (await response.text()) || response.statusText;
    throw new Error(`Auth0 token exchange failed (${response.status}): ${reason}`);
  }
  const tokens = await response.json();
  const idToken = isRecord(tokens) && safeString(tokens.id_token);
  if (!idToken) throw new Error("Auth0 response missing id_token");
  return idToken;
}

function readCallbackCode(flow: Auth0Flow, callback: URL): string {
  if (!flow.state || !flow.verifier || !flow.redirectUri) throw new Error("Invalid Auth0 flow data");
  const matches = ({ protocol, host, pathname }: URL) =>
    callback.protocol === protocol &&
    callback.host.toLowerCase() === host.toLowerCase() &&
    callback.pathname === pathname;
  if (!matches(NATIVE_AUTH_CALLBACK) && !matches(new URL(flow.redirectUri))) {
    throw new Error("Callback URL does not match redirect URI");
  }
  if (safeString(callback.searchParams.get("state")) !== flow.state) throw new Error("Invalid Auth0 state");
  const code = safeString(callback.searchParams.get("code"));
  if (!code) throw new Error("Auth0 callback does not include code");
  return code;
}
