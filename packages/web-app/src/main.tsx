import { render } from "preact";
import { App } from "./app.tsx";
import { followDesktopLanguage } from "./language.ts";
import { startRouter } from "./router.ts";
import { restoreSession } from "./session.ts";

// First, because it removes the token from the URL.
void restoreSession();
startRouter();
await followDesktopLanguage();
render(<App />, document.body);
