import { expect, test } from "vitest";
import { utf8Environment } from "./utf8-environment.ts";

const MISSING = "xx_XX.UTF-8";

test.runIf(process.platform === "linux").each([
  [{ LANG: "C.UTF-8" }, {}],
  [{}, { LC_ALL: "C.UTF-8" }],
  [{ LANG: MISSING }, { LC_ALL: "C.UTF-8", LANGUAGE: MISSING }],
  [
    { LANG: "C.UTF-8", LC_ALL: MISSING },
    { LC_ALL: "C.UTF-8", LANGUAGE: MISSING },
  ],
  [
    { LANG: "C.UTF-8", LC_TIME: MISSING },
    { LC_ALL: "C.UTF-8", LANGUAGE: "C.UTF-8" },
  ],
])("%j is completed by %j", (locale, added) => {
  const { PATH } = process.env;
  expect(utf8Environment({ PATH, ...locale })).toEqual({ PATH, ...locale, ...added });
});
