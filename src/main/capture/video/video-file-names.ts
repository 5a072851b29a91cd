import { existsSync } from "node:fs";
import { join } from "node:path";
import { formatDateForPath } from "../../foundation/capture-paths.ts";
import { normalizeFinger, normalizeSector } from "../metadata/capture-codes.ts";

export interface VideoRecordingPaths {
  finalPath: string;
  /**
   * The file that the recorder writes. Its name holds the finger and sector, because the metadata is added only at
   * the end, which a killed program never reaches.
   */
  temporaryPath: string;
}

/** The first unused pair of names, so that a file left by a crash is never overwritten. */
export function createVideoRecordingPaths(
  sessionPath: string,
  time: Date,
  { finger, fingerSector }: { finger?: string; fingerSector?: string },
): VideoRecordingPaths {
  const base = join(sessionPath, `Orbelle_Video_${formatDateForPath(time)}`);
  const position = `${normalizeFinger(finger)}_${normalizeSector(fingerSector)}`;
  for (let n = 1; ; n++) {
    const name = n === 1 ? base : `${base}_${n}`;
    const paths = { finalPath: `${name}.mp4`, temporaryPath: `${name}.${position}.recording.mp4` };
    if (!existsSync(paths.finalPath) && !existsSync(paths.temporaryPath)) return paths;
  }
}

/** The finger and sector in the name of an unfinished recording; undefined for any other name. */
export function anatomyFromTemporaryName(path: string): { finger?: string; sector?: string } {
  const [, finger, sector] = /\.([A-Z\d]+)_([A-Z]+)\.recording\.mp4$/.exec(path) ?? [];
  return { finger, sector };
}
