// Which URLs belong to the web application, and which to the identity provider. Nothing here throws.
import { getDomain } from "tldts";
import { DEPLOYMENT } from "../foundation/configuration/deployment.ts";
import { parseUrl, safeString } from "../foundation/utils.ts";
import { sharedState } from "../runtime/state.ts";

/** Sign-in routes, on which a signed-in user should never land. */
const TRANSIENT_DESKTOP_AUTH_ROUTES = ["/desktop-login", "/desktop-auth-callback"];
/** Not a name that a clinic would give to a server: the web view could not reach that server. */
const PAGE_SUBDOMAIN = "vistrel-desktop";
/** No service has this port. */
const PAGE_PORT = 4;
const AUTH0_TENANT_SUFFIX = ".auth0.com";
const GOOGLE_SIGN_IN_HOSTS = [
  "accounts.google.com",
  "accounts.google.es",
  "accounts.google.it",
  "accounts.youtube.com",
];

function parseWebUrl(value: unknown): URL | null {
  const url = parseUrl(value);
  return url?.protocol === "http:" || url?.protocol === "https:" ? url : null;
}

function configuredUrls(): URL[] {
  const { appConfig, localRuntime } = sharedState;
  return [appConfig?.webApplicationURL, localRuntime?.webBaseUrl].flatMap((url) => parseWebUrl(url) ?? []);
}

/**
 * The origin under which the browser loads the program's own page. It is on the web application's site, because the
 * browser treats the cookies of any other site's iframe as third-party cookies.
 */
export function pageOriginBeside(webApplicationURL: string): string | null {
  const url = parseWebUrl(webApplicationURL);
  if (!url) return null;
  const { protocol, hostname } = url;
  // The site of an IP address or of a name without a domain has no subdomains, but all ports belong to it.
  return getDomain(hostname, { allowPrivateDomains: true })
    ? `${protocol}//${PAGE_SUBDOMAIN}.${hostname}`
    : `${protocol}//${hostname}:${PAGE_PORT}`;
}

/** Empty if no web application is configured. */
export function cloudWebviewBaseUrl(): string {
  return configuredUrls()[0]?.href ?? "";
}

/** The base URL to configure, if it has http and the server has redirected to this https URL. Otherwise null. */
export function httpsBaseUrl(address: string): string | null {
  const [base, url] = [parseWebUrl(cloudWebviewBaseUrl()), parseWebUrl(address)];
  const isRedirected = base?.protocol === "http:" && url?.protocol === "https:";
  return isRedirected && url.hostname === base.hostname ? url.origin + base.pathname : null;
}

/** True in cookie mode. In fragment mode, the web application receives the session in the URL fragment instead. */
export function usesLocalWebviewSessionCookies(): boolean {
  return Boolean(sharedState.appConfig?.localMode || sharedState.appConfig?.useLocalLogin);
}

/** Resolves a URL or path against the base URL; null unless the result has the same origin. */
export function resolveCloudUrl(value: unknown, base = cloudWebviewBaseUrl()): URL | null {
  const text = safeString(value);
  if (!text || !URL.canParse(base) || !URL.canParse(text, base)) return null;
  const url = new URL(text, base);
  const { origin, protocol } = new URL(base);
  // A blob URL has the origin of its creator.
  return url.origin === origin && url.protocol === protocol ? url : null;
}

/** A URL's path below the base path, without a trailing slash, plus its query. Empty for a foreign URL. */
export function normalizedCloudRoute(value: unknown, base = cloudWebviewBaseUrl()): string {
  const url = resolveCloudUrl(value, base);
  if (!url) return "";
  const basePath = new URL(base).pathname.replace(/\/+$/, "");
  const path = `${url.pathname}/`.startsWith(`${basePath}/`)
    ? url.pathname.slice(basePath.length)
    : url.pathname;
  return (path.replace(/\/+$/, "") || "/") + url.search;
}

export function isTransientDesktopAuthRoute(value: unknown, base = cloudWebviewBaseUrl()): boolean {
  return TRANSIENT_DESKTOP_AUTH_ROUTES.includes(
    normalizedCloudRoute(value, base).split("?")[0]!.toLowerCase(),
  );
}

/** Where a guest lands when it receives the session. Always on the base URL's origin; null without a base URL. */
export function selectAuthenticatedCloudTarget(base: string, current: string, desired: string): URL | null {
  const candidates = [desired, current].filter((value) => !isTransientDesktopAuthRoute(value, base));
  const [target] = [...candidates, base].flatMap((value) => resolveCloudUrl(value, base) ?? []);
  if (!target) return null;
  target.hash = "";
  return target;
}

/** The web application's URLs, each with its "login." host under the same registrable domain. */
function trustedUrls(): URL[] {
  return configuredUrls().flatMap((url) => {
    // Under a public suffix such as "co.uk" or "github.io", the last two labels would name a stranger's host.
    const domain = getDomain(url.hostname, { allowPrivateDomains: true });
    return domain ? [url, Object.assign(new URL(url), { hostname: `login.${domain}` })] : [url];
  });
}

/** Origins that the web application needs and that the configuration gives without TLS. */
export function configuredHttpOrigins(): string[] {
  const urls = [...trustedUrls(), parseWebUrl(sharedState.appConfig?.apiURL)];
  return urls.flatMap((url) => (url?.protocol === "http:" ? url.origin : []));
}

/** Whether a document at this URL may use the guest bridge. */
export function isTrustedCloudOrigin(address: string): boolean {
  const origin = parseWebUrl(address)?.origin;
  return trustedUrls().some((url) => url.origin === origin);
}

/** Whether this URL stays in the web view. Scheme and port do not matter. */
export function isCloudWebviewInternalUrl(address: string): boolean {
  const hostname = parseWebUrl(address)?.hostname;
  return trustedUrls().some((url) => url.hostname === hostname);
}

/** Whether the web application's pages send the cookie to its own server or to the API. */
export function cookieAppliesToCloudWebview(cookie: { domain: string }): boolean {
  const domain = cookie.domain.trim().replace(/^\./, "").toLowerCase();
  const urls = [...trustedUrls(), parseWebUrl(sharedState.appConfig?.apiURL)];
  return urls.some((url) => url && `.${url.hostname}`.endsWith(`.${domain}`));
}

const identityProviderHost = () => safeString(sharedState.appConfig?.auth0Domain).toLowerCase();

export function isExternalLoginUrl(address: string): boolean {
  const url = parseUrl(address);
  if (!url?.hostname) return false;
  const path = url.pathname.toLowerCase();
  if (GOOGLE_SIGN_IN_HOSTS.includes(url.hostname)) return true;
  if (url.hostname.endsWith(AUTH0_TENANT_SUFFIX) && /\/(authorize|login)/.test(path)) return true;
  return url.hostname === identityProviderHost() && path.includes("/authorize");
}

export function isExternalLogoutUrl(address: string): boolean {
  const url = parseUrl(address);
  if (!url?.hostname || !url.pathname.toLowerCase().includes("/v2/logout")) return false;
  return (
    url.hostname.endsWith(AUTH0_TENANT_SUFFIX) ||
    [DEPLOYMENT.auth0Domain, identityProviderHost()].includes(url.hostname)
  );
}
