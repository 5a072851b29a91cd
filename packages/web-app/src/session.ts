// In a cloud the desktop hands over a token in the URL fragment. In local mode the session is a cookie.
import { signal } from "@preact/signals";
import { desktop, succeeded } from "./desktop.ts";
import { hasStatus, send } from "./http.ts";

type Session =
  | { state: "checking" | "signed-out" }
  | { state: "unreachable"; error: unknown }
  | { state: "signed-in"; userName: string; token?: string };

export const session = signal<Session>({ state: "checking" });

/** Takes the handed-over session out of the URL, so that the token is in no history entry. */
function takeHandOff(): Session | undefined {
  const fragment = new URLSearchParams(location.hash.slice(1));
  const token = fragment.get("__orbelle_token");
  if (!token) return undefined;
  history.replaceState(null, "", location.pathname + location.search);
  try {
    const { name, email } = JSON.parse(fragment.get("__orbelle_profile") ?? "{}");
    return { state: "signed-in", token, userName: String(name || email || "") };
  } catch {
    return { state: "signed-in", token, userName: "" };
  }
}

async function cookieSession(): Promise<Session> {
  try {
    const { user } = await (await send("auth/session")).json();
    return { state: "signed-in", userName: user.name };
  } catch (error) {
    return hasStatus(error, 401) || hasStatus(error, 403)
      ? { state: "signed-out" }
      : { state: "unreachable", error };
  }
}

export async function restoreSession(): Promise<void> {
  session.value = takeHandOff() ?? (await cookieSession());
}

/** Only a server in local mode has the setup endpoint. */
export async function signInMethod(): Promise<"password" | "first-user" | "browser"> {
  try {
    return (await (await send("auth/local/setup")).json()).setupRequired ? "first-user" : "password";
  } catch (error) {
    if (hasStatus(error, 404)) return "browser";
    throw error;
  }
}

export async function signInWithPassword(form: FormData): Promise<void> {
  const body = JSON.stringify({ email: form.get("email"), password: form.get("password") });
  const response = await send("auth/login", {
    method: "POST",
    headers: { "content-type": "application/json" },
    body,
  });
  session.value = { state: "signed-in", userName: (await response.json()).name };
}

function currentToken(): string | undefined {
  const current = session.peek();
  return current.state === "signed-in" ? current.token : undefined;
}

export async function signOut(): Promise<void> {
  if (!currentToken()) await send("auth/logout", { method: "POST" });
  else if (desktop) await succeeded(desktop.logout());
  session.value = { state: "signed-out" };
}

/** A GET with the session's credentials. A 401 ends the session that sent the request. */
export async function authorizedGet(path: string, init: RequestInit & { headers: Record<string, string> }) {
  const sentBy = session.peek();
  const token = currentToken();
  try {
    return await send(path, {
      ...init,
      headers: { ...init.headers, ...(token && { authorization: `Bearer ${token}` }) },
    });
  } catch (error) {
    if (hasStatus(error, 401) && session.peek() === sentBy) session.value = { state: "signed-out" };
    throw error;
  }
}
