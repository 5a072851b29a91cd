/** Locates a worker bundle: next to this code once it is bundled, in dist/ when running from source. */
export function builtFile(name: string): URL {
  const folder = import.meta.url.endsWith(".ts") ? "../../../dist/" : "./";
  return new URL(`${folder}${name}.js`, import.meta.url);
}
