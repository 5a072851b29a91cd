/**
 * Where the page loads a file of the session, of the calibrations or of the temporary folder from. Relative,
 * because the browser knows the program's own scheme by another name.
 */
export function fileUrlFromPath(path: string): string {
  return `/_file_?path=${encodeURIComponent(path)}`;
}
