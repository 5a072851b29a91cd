import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { MAIN } from "./program.ts";

const notices = readFileSync(join(dirname(MAIN), "page/licenses/DEPENDENCY-NOTICES.md"), "utf8");

test.each([
  ["a dependency of a workspace", /^fastify [\d.]+: MIT\n\nMIT License/m],
  ["an indirect, bundled dependency", /^@orchidjs\/sifter /m],
  ["the fonts", /^@fontsource\/ibm-plex-sans /m],
  ["libvips, which has no licence file", /\| libvips +\| LGPLv3/],
  ["the text of the LGPL", /GNU LESSER GENERAL PUBLIC LICENSE/],
])("the licence notices cover %s", (_, pattern) => expect(pattern.test(notices)).toBe(true));

test("the licence notices leave out build tools", () =>
  expect(/^(vitest|esbuild) /m.test(notices)).toBe(false));
