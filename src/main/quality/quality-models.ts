/*
 * Finds the model files and says whether quality assessment can run. Platform support is checked
 * first, then the required problems model, then the optional level model; the first failure ends
 * the search with a reason. The searched folders are part of every result, so a caller can report
 * them.
 */
import { join, resolve } from "node:path";
import type { Folders } from "@vistrel/shell";
import { isFile } from "../foundation/file-type.ts";
import { qualitySupportStatus } from "../foundation/quality-support.ts";

export const PROBLEMS_MODEL_FILE_STEM = "k7m2q1f9.onnx";
export const LEVEL_MODEL_FILE_STEM = "p4x8d3t6.onnx";

export interface QualityModels {
  enabled: boolean;
  problemsModelPath: string;
  /** Empty without a level model, which is optional. */
  levelModelPath: string;
  reason: string;
  candidateDirs: string[];
}

export interface Installation {
  readonly installed: boolean;
  readonly folders: Pick<Folders, "application" | "resources">;
}

export function resolveQualityModels(installation: Installation): QualityModels {
  const candidateDirs = modelDirCandidates(installation);
  const disabled = { enabled: false, problemsModelPath: "", levelModelPath: "", candidateDirs };
  const support = qualitySupportStatus();
  if (!support.supported) return { ...disabled, reason: support.reason };
  const problemsModelPath = resolveModelPath(candidateDirs, PROBLEMS_MODEL_FILE_STEM);
  if (!problemsModelPath) {
    return { ...disabled, reason: `problems model ${PROBLEMS_MODEL_FILE_STEM}[.enc] not found` };
  }
  // An empty path here does not disable the feature, unlike a missing problems model.
  const levelModelPath = resolveModelPath(candidateDirs, LEVEL_MODEL_FILE_STEM);
  return { enabled: true, problemsModelPath, levelModelPath, reason: "", candidateDirs };
}

function modelDirCandidates({ installed, folders }: Installation): string[] {
  // An installed program looks in its own resources only, never in the working directory.
  if (installed) return [resolve(folders.resources, "models")];
  const applicationAndParents = [".", "..", "../..", "../../.."].map((up) =>
    resolve(folders.application, up),
  );
  const bases = [process.cwd(), ...applicationAndParents, folders.resources];
  const places = [".", "build/generated-resources", "resources", "..", "../build/generated-resources"];
  // The order is the priority: all places of one base come before the next base. Six bases with
  // five places give 30 paths, and the set drops repeats while keeping the first occurrence.
  return [...new Set(bases.flatMap((base) => places.map((place) => resolve(base, place, "models"))))];
}

/** The first folder wins, and within a folder the encrypted container wins over the plain file. */
function resolveModelPath(folders: string[], stem: string): string {
  // For folders A and B the order is A encrypted, A plain, B encrypted, B plain. No match gives an
  // empty string, which callers treat as not found.
  return folders.flatMap((folder) => [join(folder, `${stem}.enc`), join(folder, stem)]).find(isFile) ?? "";
}
