/** Threads run from the built program: beside this code once it is bundled, in dist/ while it runs from source. */
export function builtFile(name: string): URL {
  const folder = import.meta.url.endsWith(".ts") ? "../../../dist/" : "./";
  return new URL(`${folder}${name}.js`, import.meta.url);
}
