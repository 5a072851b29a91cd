// What the benchmarks print.

const print = console.info;
// The program logs every photo; here that would drown the figures.
for (const level of ["log", "info", "warn"] as const) console[level] = () => {};

export function title(text: string): void {
  print(`\n${text}`);
}

/** One line: the figure, and what it is measured against; one past its limit is marked. */
export function figure(name: string, value: number, unit: string, against: string, limit?: number): void {
  const isPast = limit !== undefined && value > limit;
  const shown = `${value.toFixed(value < 10 ? 1 : 0)} ${unit}`;
  print(`  ${name.padEnd(44)}${shown.padStart(10)}   ${against}${isPast ? "   TOO MUCH" : ""}`);
}

/** A time in milliseconds that may be at most `limit` times its baseline. */
export function ratio(
  name: string,
  time: number,
  baseline: number,
  baselineName: string,
  limit: number,
): void {
  const against = `${(time / baseline).toFixed(2)} times ${baselineName} (${baseline.toFixed(1)} ms); at most ${limit}`;
  figure(name, time, "ms", against, limit * baseline);
}

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}
