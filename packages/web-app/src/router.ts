import { signal } from "@preact/signals";
import { desktop } from "./desktop.ts";

export type Route =
  | { view: "home" | "desktop-login" | "desktop-auth-callback" | "desktop-capture-progress" | "unknown" }
  | { view: "list"; workspaceId: string }
  | { view: "submission"; workspaceId: string; submissionId: string };

/** Paths are relative to the document's base URL. */
export const listPath = (workspaceId: string) => `_/${encodeURIComponent(workspaceId)}/submissions`;
export const submissionPath = (workspaceId: string, id: string) =>
  `${listPath(workspaceId)}/${encodeURIComponent(id)}`;

function currentRoute(): Route {
  const path = location.pathname.slice(new URL(document.baseURI).pathname.length).replace(/\/+$/, "");
  if (path === "") return { view: "home" };
  if (path === "desktop-login" || path === "desktop-auth-callback" || path === "desktop-capture-progress")
    return { view: path };
  try {
    const ids = /^_\/([^/]+)\/submissions(?:\/([^/]+))?$/.exec(path)?.slice(1).filter(Boolean) ?? [];
    const [workspaceId, submissionId] = ids.map(decodeURIComponent);
    if (workspaceId)
      return submissionId ? { view: "submission", workspaceId, submissionId } : { view: "list", workspaceId };
  } catch {
    // A malformed percent escape names no route.
  }
  return { view: "unknown" };
}

/** `number` counts navigations, so that a second visit of the same route loads its data again. */
export const visit = signal({ route: currentRoute(), number: 0 });

function showCurrentRoute(): void {
  visit.value = { route: currentRoute(), number: visit.peek().number + 1 };
}

export function navigate(path: string): void {
  const url = new URL(path.replace(/^\/+/, ""), document.baseURI);
  if (url.href !== location.href) history.pushState(null, "", url);
  showCurrentRoute();
}

export function startRouter(): void {
  addEventListener("popstate", showCurrentRoute);
  desktop?.onNavigate(navigate);
  // A full page load would lose the token, which is kept in memory only.
  addEventListener("click", (event) => {
    const link = (event.target as Element).closest("a");
    if (!link?.href.startsWith(document.baseURI)) return;
    event.preventDefault();
    navigate(link.href);
  });
}
