/**
 * The key under which a camera's settings are stored: its USB vendor and product ID, which are the same on every
 * port, or else the whole device ID.
 */
export function normalizeDeviceId(rawId: string): string {
  return /vid_[\da-f]{4}&pid_[\da-f]{4}/i.exec(rawId)?.[0].toLowerCase() ?? rawId;
}
