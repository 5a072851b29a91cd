/** What a Wi-Fi link's counters have gained since an earlier copy of them. */
export function wifiCounterDelta(
  counters: Readonly<Record<string, number>>,
  baseline: Readonly<Record<string, number>>,
): Record<string, number> {
  return Object.fromEntries(
    Object.entries(counters).map(([name, value]) => [name, value - (baseline[name] ?? 0)]),
  );
}
