// Collects the licence notices of every npm package that the program ships.
import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { root } from "./prepare.mjs";
import { RUNTIME_PACKAGES, readManifest, withDependencies } from "./runtime-packages.mjs";

/** Fonts and icons are copied by the build, so no source map names their packages. */
const ASSETS = ["@fontsource/ibm-plex-mono", "@fontsource/ibm-plex-sans", "lucide-static"];
const LICENSE_TEXTS = join(root, "scripts/license-texts");
const NOTICE_FILE = /^(licen[sc]e|copying|notice|third-?party-?notices)/i;

/** The packages whose code is in a bundle, according to the source maps. */
function bundledPackages(built) {
  return readdirSync(built, { recursive: true })
    .filter((file) => file.endsWith(".map"))
    .flatMap((file) => JSON.parse(readFileSync(join(built, file), "utf8")).sources)
    .flatMap((source) => /node_modules\/((?:.*node_modules\/)?(?:@[^/]+\/)?[^/]+)/.exec(source)?.[1] ?? []);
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
export function writeDependencyNotices(built, pageFolder) {
  const shipped = withDependencies([...RUNTIME_PACKAGES, ...bundledPackages(built), ...ASSETS]);
  const notices = shipped.sort().map((folder) => {
    const { name, version, license } = readManifest(folder);
    return `${name} ${version}: ${license ?? "see below"}\n\n${noticeText(folder)}\n`;
  });
  // The LGPL requires a copy of itself and of the GPL, and the libvips package contains neither.
  const gnuLicenses = ["LGPL-3.0", "GPL-3.0"].map((name) =>
    readFileSync(join(LICENSE_TEXTS, `${name}.txt`), "utf8"),
  );
  const text = [...new Set(notices), ...gnuLicenses].join(`\n${"-".repeat(72)}\n\n`);
  const licenses = join(pageFolder, "licenses");
  mkdirSync(licenses, { recursive: true });
  writeFileSync(join(licenses, "DEPENDENCY-NOTICES.md"), text);
  // The libvips binary contains this code, but neither its licence nor the credit that the licence requires.
  cpSync(join(LICENSE_TEXTS, "libjpeg-turbo"), join(licenses, "libjpeg-turbo"), { recursive: true });
}
