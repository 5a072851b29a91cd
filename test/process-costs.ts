// What a program costs with all its processes, as Linux counts it.
import { readdirSync, readFileSync } from "node:fs";

const TICKS_PER_SECOND = 100;

interface ProcessCosts {
  /** Processor time so far. */
  seconds: number;
  residentMegabytes: number;
}

function readProcess(pid: number): (ProcessCosts & { pid: number; parent: number }) | undefined {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, "utf8");
    // The name before may hold blanks and brackets.
    const fields = text
      .slice(text.lastIndexOf(")") + 2)
      .split(" ")
      .map(Number);
    return {
      pid,
      parent: fields[1]!,
      seconds: (fields[11]! + fields[12]!) / TICKS_PER_SECOND,
      residentMegabytes: (fields[21]! * 4096) / 1e6,
    };
  } catch {
    // It has ended meanwhile.
    return undefined;
  }
}

export function costsOf(pid: number): { own: ProcessCosts; withChildren: ProcessCosts } {
  const all = readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap((name) => readProcess(Number(name)) ?? []);
  const own = all.find((process) => process.pid === pid)!;
  const family = [own];
  for (const member of family) family.push(...all.filter(({ parent }) => parent === member.pid));
  const sum = (field: keyof ProcessCosts) => family.reduce((total, process) => total + process[field], 0);
  return { own, withChildren: { seconds: sum("seconds"), residentMegabytes: sum("residentMegabytes") } };
}
