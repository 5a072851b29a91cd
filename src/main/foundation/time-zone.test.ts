import { afterEach, expect, test, vi } from "vitest";
import { replaceTimeZoneFile } from "./time-zone.ts";

afterEach(() => void vi.unstubAllEnvs());

const timeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

test("a time zone file gives the time zone that it holds", () => {
  vi.stubEnv("TZ", undefined);
  const system = timeZone();
  for (const [file, expected] of [
    [":/etc/localtime", system],
    ["/etc/localtime", system],
    [":/usr/share/zoneinfo/America/St_Johns", "America/St_Johns"],
    [":America/St_Johns", "America/St_Johns"],
    ["America/St_Johns", "America/St_Johns"],
  ]) {
    vi.stubEnv("TZ", file);
    replaceTimeZoneFile();
    expect(timeZone(), file).toBe(expected);
  }
});
