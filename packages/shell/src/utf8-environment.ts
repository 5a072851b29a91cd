// File names are bytes on Linux, and many programs decode them by the locale. Without UTF-8, the browser cannot open its
// databases below a folder such as "Müller".
import { spawnSync } from "node:child_process";

/**
 * The environment for child processes. It differs from the given one only if that lacks a UTF-8 locale, as after a start
 * without LANG. A single locale that is not installed makes the C library ignore all of them, so all are replaced. The
 * language stays.
 */
export function utf8Environment(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  if (process.platform !== "linux") return env;
  const { stdout, stderr } = spawnSync("locale", ["charmap"], { env, encoding: "utf8" });
  if (stdout?.trim() === "UTF-8" && !stderr) return env;
  return {
    ...env,
    LC_ALL: "C.UTF-8",
    LANGUAGE: env.LANGUAGE || env.LC_ALL || env.LC_MESSAGES || env.LANG,
  };
}
