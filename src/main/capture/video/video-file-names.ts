import { existsSync } from "node:fs";
import { join } from "node:path";
import { formatDateForPath } from "../../foundation/session-utils.ts";

export interface VideoRecordingPaths {
  finalPath: string;
  /** What the recorder writes; only a finished take gets its final name. */
  temporaryPath: string;
}

/** The first pair of names that is free: a file left over from a crash keeps its own. */
export function createVideoRecordingPaths(sessionPath: string, time: Date): VideoRecordingPaths {
  const base = join(sessionPath, `Orbelle_Video_${formatDateForPath(time)}`);
  for (let n = 1; ; n++) {
    const name = n === 1 ? base : `${base}_${n}`;
    const paths = { finalPath: `${name}.mp4`, temporaryPath: `${name}.recording.mp4` };
    if (!existsSync(paths.finalPath) && !existsSync(paths.temporaryPath)) return paths;
  }
}
