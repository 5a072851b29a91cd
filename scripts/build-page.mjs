// Builds the page into a folder: script and styles, and the fonts and icons that they use.
import { cp, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { build } from "esbuild";
import { root } from "./prepare.mjs";

const source = join(root, "src/renderer");
const packageFolder = (name) => join(root, "node_modules", name);

/** Builds an inline SVG sprite of the icons that markup and code refer to as "#icon-NAME". */
async function iconSprite(...texts) {
  // Only names written out in full are found: "#icon-arrow-left" yields "arrow-left", while a name
  // joined together at run time is missed. The set drops duplicates, so each symbol id occurs
  // once.
  const names = new Set(texts.flatMap((text) => [...text.matchAll(/#icon-([a-z0-9-]+)/g)].map((m) => m[1])));
  const symbols = await Promise.all(
    [...names].sort().map(async (name) => {
      // A name without an icon file in the package rejects here and fails the build.
      const svg = await readFile(join(packageFolder("lucide-static"), "icons", `${name}.svg`), "utf8");
      // Keeps what lies between the end of the opening svg tag and the last closing one, so a
      // comment before the tag and the tag's own attributes are dropped.
      const shapes = svg.slice(svg.indexOf(">", svg.indexOf("<svg")) + 1, svg.lastIndexOf("</svg>"));
      return `<symbol id="icon-${name}" viewBox="0 0 24 24">${shapes.replace(/\s+/g, " ").trim()}</symbol>`;
    }),
  );
  return `<svg hidden>\n${symbols.join("\n")}\n</svg>`;
}

export async function buildPage(common, target) {
  await build({
    ...common,
    entryPoints: {
      page: join(source, "main.ts"),
      bridge: join(source, "bridge/bridge.ts"),
      "guest-bridge": join(source, "bridge/guest-bridge.ts"),
      "wifi-decoder": join(source, "wifi-decoder/main.ts"),
      dialog: join(root, "packages/shell/src/page/dialog/dialog.ts"),
    },
    outdir: target,
    platform: "browser",
    format: "iife",
    target: "chrome120",
    loader: { ".woff2": "file" },
    assetNames: "fonts/[name]",
  });
  // The script is read from the target, not the source, so this must follow the build. It then
  // includes the icon names used in every module bundled into page.js.
  const [markup, script] = await Promise.all([
    readFile(join(source, "index.html"), "utf8"),
    readFile(join(target, "page.js"), "utf8"),
  ]);
  const sprite = await iconSprite(markup, script);
  // The sprite is passed as a function because replace() would interpret "$" sequences in a plain
  // string. Only the first placeholder is filled.
  await Promise.all([
    writeFile(
      join(target, "index.html"),
      markup.replace("<!-- icons -->", () => sprite),
    ),
    cp(join(source, "wifi-decoder/index.html"), join(target, "wifi-decoder.html")),
    ...["hand-sectors.svg", "favicon.png"].map((name) => cp(join(source, name), join(target, name))),
  ]);
}
