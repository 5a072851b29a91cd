export interface QualityAssessment {
  timestampMs: number;
  mode: "quality" | "issues";
  qualityLevel: "GOOD" | "WARN" | "BAD";
  displayQualityLabel: string | null;
  issues: string[];
  qualityIndex: number | null;
  qualityIndexClamped: number | null;
}

export interface QualityStatus {
  requested: boolean;
  modelsAvailable: boolean;
  workerReady: boolean;
  initializing: boolean;
  active: boolean;
  reason: string;
  failureCode?: "utility-process-crashed" | "utility-process-start-failed";
}

export interface QualityContext {
  fingerSector: string;
  showingCapturedImage: boolean;
}
