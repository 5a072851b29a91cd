// The bundler names shared chunks by a hash of their content, so a build does not overwrite the old ones.
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const isChunk = (name) => /-[A-Z0-9]{8}\.js(\.map)?$/.test(name);

/**
 * Deletes the chunks of earlier builds, given the names of the files just built. Those of the last different
 * build stay, because a program that is still running loads some of its chunks only when it needs them.
 */
export function removeOldChunks(dist, built) {
  const list = join(dist, "chunks.txt");
  const previous = existsSync(list) ? readFileSync(list, "utf8").split("\n") : [];
  const current = built.filter(isChunk);
  if (current.every((name) => previous.includes(name))) return;
  for (const name of readdirSync(dist).filter(isChunk)) {
    if (!current.includes(name) && !previous.includes(name)) rmSync(join(dist, name), { force: true });
  }
  writeFileSync(list, current.join("\n"));
}
