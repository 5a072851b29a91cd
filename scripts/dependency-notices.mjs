// Collects the licence notices of every npm package that the program ships.
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Fonts and icons are copied by the build, so no source map names their packages. */
const ASSETS = ["@fontsource/ibm-plex-mono", "@fontsource/ibm-plex-sans", "lucide-static"];
const NOTICE_FILE = /^(licen[sc]e|copying|notice|third-?party-?notices)/i;

/** The packages whose code is in a bundle, according to the source maps. */
function bundledPackages(built) {
  return readdirSync(built, { recursive: true })
    .filter((file) => file.endsWith(".map"))
    .flatMap((file) => JSON.parse(readFileSync(join(built, file), "utf8")).sources)
    .flatMap((source) => /node_modules\/(?:.*node_modules\/)?(?:@[^/]+\/)?[^/]+/.exec(source)?.[0] ?? []);
}

/** The folders of the bundled packages and of all production dependencies, including indirect ones. */
function shippedPackages(root, built) {
  const { packages } = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8"));
  const production = Object.entries(packages)
    .filter(([path, { dev, link }]) => path.includes("node_modules/") && !dev && !link)
    .map(([path]) => path);
  const paths = new Set([
    ...production,
    ...bundledPackages(built),
    ...ASSETS.map((name) => `node_modules/${name}`),
  ]);
  // The binary packages of other platforms are listed but not installed.
  return [...paths]
    .sort()
    .map((path) => join(root, path))
    .filter((folder) => existsSync(join(folder, "package.json")));
}

/** Without a licence file, the README's section on licensing is used: libvips lists its libraries there. */
function noticeText(folder) {
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile());
  const read = (pattern) =>
    files
      .filter(({ name }) => pattern.test(name))
      .map(({ name }) => readFileSync(join(folder, name), "utf8").trim());
  const section = /^#+ Licen[sc].*?(?=^#|$(?!.))/ims;
  return read(NOTICE_FILE).join("\n\n") || (section.exec(read(/^readme/i).join("\n"))?.[0].trim() ?? "");
}

/** Call after all bundles have been built below the folder `built`. */
export function writeDependencyNotices(root, built, pageFolder) {
  const notices = shippedPackages(root, built).map((folder) => {
    const { name, version, license } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
    return `${name} ${version}: ${license ?? "see below"}\n\n${noticeText(folder)}\n`;
  });
  // The LGPL requires a copy of itself and of the GPL, and the libvips package contains neither.
  const gnuLicenses = ["LGPL-3.0", "GPL-3.0"].map((name) =>
    readFileSync(join(root, "scripts/license-texts", `${name}.txt`), "utf8"),
  );
  const text = [...new Set(notices), ...gnuLicenses].join(`\n${"-".repeat(72)}\n\n`);
  mkdirSync(join(pageFolder, "licenses"), { recursive: true });
  writeFileSync(join(pageFolder, "licenses/DEPENDENCY-NOTICES.md"), text);
}
