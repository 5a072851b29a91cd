// The pages that the main window shows when the local services fail. They call the bridge object, which every
// document of the main window has.
import type { LanguageCode } from "../../shared/contract/settings.ts";
import { mainText } from "./texts/index.ts";

/**
 * The ampersand must be replaced first: done last, it would turn the "&lt;" made from "<" into
 * "&amp;lt;", and the reader would see the entity instead of the character. Null and undefined
 * give an empty text. Single quotes are not replaced, so a value placed in an attribute needs
 * double quotes around it.
 */
export function escapeHtml(value: unknown): string {
  return String(value ?? "")
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll('"', "&quot;");
}

/** `appUrl` is where the page goes when the program cannot restart. `reason` replaces the general advice. */
export function buildLocalStackErrorHtml(language: LanguageCode, appUrl: string, reason = ""): string {
  // Used twice, with different escaping: as HTML in the button, and as a script string that
  // restores the label after a cancelled or failed choice.
  const changeFolder = mainText(language, "localStackChangeDatabaseFolderButton");
  // The retry button calls restart without a folder, the folder button only after both the call
  // and the choice have succeeded. The restart function disables both buttons first, so that no
  // second request can start. A rejected call becomes null and is treated like a negative answer:
  // the window goes to appUrl. After a positive answer the page stays disabled.
  return buildPage(language, {
    title: mainText(language, "localStackErrorTitle"),
    message: reason || mainText(language, "localStackErrorMessage"),
    buttons: `<button id="btn-db-folder">${escapeHtml(changeFolder)}</button>
      <button id="btn-retry" class="primary">${escapeHtml(mainText(language, "localStackRetryButton"))}</button>`,
    script: `
      const folderButton = document.getElementById("btn-db-folder");
      const retryButton = document.getElementById("btn-retry");
      async function restart(localStorageDataDir) {
        for (const button of document.querySelectorAll("button")) button.disabled = true;
        retryButton.textContent = ${scriptText(mainText(language, "localStackRestartingButton"))};
        const answer = await OrbelleDesktopAPI.saveLocalConfig({ localStorageDataDir }).catch(() => null);
        if (!answer?.ok) location.href = ${scriptText(appUrl)};
      }
      retryButton.onclick = () => restart();
      folderButton.onclick = async () => {
        folderButton.disabled = true;
        folderButton.textContent = ${scriptText(mainText(language, "localStackOpeningButton"))};
        try {
          const answer = await OrbelleDesktopAPI.chooseLocalDatabaseDataDir();
          if (answer.ok && answer.data?.ok) return restart(answer.data.dataDir);
        } catch {}
        folderButton.disabled = false;
        folderButton.textContent = ${scriptText(changeFolder)};
      };`,
  });
}

/**
 * Builds the page with a single restart button. If the request is rejected or answered negatively,
 * the page reloads, which is why no step enables the button again or restores its label.
 */
export function buildLocalApiCrashedHtml(language: LanguageCode): string {
  return buildPage(language, {
    title: mainText(language, "localApiCrashedTitle"),
    message: mainText(language, "localApiCrashedMessage"),
    badgeColours: "background: #3d2224; color: #ff9a96",
    buttons: `<button id="btn-restart" class="primary">${escapeHtml(mainText(language, "localApiCrashedRestartButton"))}</button>`,
    script: `
      const button = document.getElementById("btn-restart");
      button.onclick = async () => {
        button.disabled = true;
        button.textContent = ${scriptText(mainText(language, "localApiCrashedRestartingButton"))};
        const answer = await OrbelleDesktopAPI.restartApp().catch(() => null);
        if (!answer?.ok) location.reload();
      };`,
  });
}

/**
 * Title and message are plain text, which buildPage escapes. The other fields are inserted as they
 * are, so the caller must escape the values inside them.
 */
interface PageContent {
  title: string;
  message: string;
  /**
   * CSS declarations for the badge, without the final semicolon. If left out, the badge is amber
   * on grey.
   */
  badgeColours?: string;
  buttons: string;
  /**
   * Shares one script element with the contact link's handler, which comes after it. An error
   * thrown while this part is first run would leave the link without its handler.
   */
  script: string;
}

/**
 * Puts styles and script inline, so the page needs no other file, which matters when the local
 * services are down. The contact text is inserted unescaped because it brings its own link. It
 * must contain one, or setting the handler throws, and that link should hold only text: the
 * handler reads event.target.href, and a nested element would become the target. Preventing the
 * default keeps the window on this page while the bridge opens the address.
 */
function buildPage(language: LanguageCode, content: PageContent): string {
  return `<!doctype html>
<html lang="${escapeHtml(language)}">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <title>Orbelle</title>
    <style>
      body {
        margin: 0; min-height: 100vh; display: grid; place-items: center; background: #181818; color: #ededed;
        font: 14px/20px "IBM Plex Sans", system-ui, sans-serif;
      }
      main {
        box-sizing: border-box; max-width: 520px; margin: 20px; padding: 28px; border-radius: 10px;
        background: #272727; text-align: center;
      }
      .badge {
        width: 48px; margin: 0 auto; border-radius: 50%; font: 600 26px/48px system-ui, sans-serif;
        ${content.badgeColours ?? "background: #303030; color: #fbbf5c"};
      }
      h1 { margin: 16px 0 8px; font-size: 20px; line-height: 26px; }
      p { margin: 0; color: #bdbdbd; overflow-wrap: anywhere; }
      .buttons { display: flex; flex-wrap: wrap; justify-content: center; gap: 12px; margin: 20px 0; }
      button {
        min-height: 44px; padding: 0 16px; border: 0; border-radius: 6px; background: #3b3b3b; color: #ededed;
        font: inherit; cursor: pointer;
      }
      button.primary { background: #2f6fd6; color: #fff; }
      button:disabled { opacity: 0.5; cursor: default; }
      button:focus-visible, a:focus-visible { outline: 2px solid #fff; outline-offset: 2px; }
      .contact { color: #999999; font-size: 12px; line-height: 16px; }
      a { color: #8ab8ff; }
    </style>
  </head>
  <body>
    <main>
      <div class="badge" aria-hidden="true">!</div>
      <h1>${escapeHtml(content.title)}</h1>
      <p>${escapeHtml(content.message)}</p>
      <div class="buttons">
      ${content.buttons}
      </div>
      <p class="contact">${mainText(language, "localStackContactText")}</p>
    </main>
    <script>${content.script}
      document.querySelector(".contact a").onclick = (event) => {
        event.preventDefault();
        OrbelleDesktopAPI.openExternalUrl({ url: event.target.href });
      };
    </script>
  </body>
</html>
`;
}

/** A string literal that cannot end the script element either. */
function scriptText(text: string): string {
  return JSON.stringify(text).replaceAll("<", "\\u003c");
}
