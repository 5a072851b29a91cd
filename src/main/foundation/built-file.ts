/** Locates a bundle, such as a worker's, next to the main bundle, or in dist/ when tests run from source. */
export function builtFile(name: string): URL {
  const runsFromSource = import.meta.url.endsWith(".ts");
  return new URL(runsFromSource ? `../../../dist/${name}` : name, import.meta.url);
}
