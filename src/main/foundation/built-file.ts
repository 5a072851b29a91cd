/** A bundle that stands beside the main process's own, such as a thread's; tests run from source. */
export function builtFile(name: string): URL {
  const runsFromSource = import.meta.url.endsWith(".ts");
  return new URL(runsFromSource ? `../../../dist/${name}` : name, import.meta.url);
}
