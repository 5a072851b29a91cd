/*
 * Checks the licence texts that lie beside the built program, so a build has to exist before these
 * tests run. One combined notice file is read once and matched against patterns, and the separate
 * libjpeg-turbo files are read per test.
 */
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { MAIN } from "./program.ts";

const readNotice = (file: string) => readFileSync(join(dirname(MAIN), "page/licenses", file), "utf8");
/**
 * Read while the module loads, so a missing file fails every test here.
 */
const notices = readNotice("DEPENDENCY-NOTICES.md");

// The `m` flag lets `^` match at each line start, where an entry's package name stands.
test.each([
  ["a dependency of a workspace", /^fastify [\d.]+: MIT\n\nMIT License/m],
  ["an indirect, bundled dependency", /^@orchidjs\/sifter /m],
  ["the fonts", /^@fontsource\/ibm-plex-sans /m],
  ["libvips, which has no licence file", /\| libvips +\| LGPLv3/],
  ["the text of the LGPL", /GNU LESSER GENERAL PUBLIC LICENSE/],
])("the licence notices cover %s", (_, pattern) => expect(pattern.test(notices)).toBe(true));

test("the licence notices leave out build tools", () =>
  expect(/^(vitest|esbuild) /m.test(notices)).toBe(false));

test.each([
  ["LICENSE.md", "The Modified (3-clause) BSD License"],
  ["NOTICE.md", "This software is based in part on the work of the Independent JPEG Group."],
  ["README.ijg", "LEGAL ISSUES"],
])("the licence dialog finds libjpeg-turbo's %s", (file, text) =>
  expect(readNotice(`libjpeg-turbo/${file}`)).toContain(text),
);
