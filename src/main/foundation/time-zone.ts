/**
 * Some desktops set TZ to a file, as in ":/etc/localtime". Node.js then ignores daylight saving time, and Chromium shows
 * UTC. Both know the file's time zone by its name, or as the system's time zone if TZ is not set. Child processes inherit
 * the change.
 */
export function replaceTimeZoneFile(): void {
  const [, file] = /^:?(\/.*)/.exec(process.env.TZ ?? "") ?? [];
  if (!file) return;
  const [, name] = file.split("/zoneinfo/");
  if (name) process.env.TZ = name;
  else delete process.env.TZ;
}
