import type { FingerSector, FingerType } from "../constants.ts";
import type { QualityAssessment } from "./quality.ts";

/** Written to a photo's record once. The photo is uploaded there, whichever submission is open later. */
export interface UploadDestination {
  remoteSubmissionId: string;
  remoteOrganizationId: string | null;
  /** With the patient. Names the folder of what the submission does not take: videos and refused photos. */
  remoteSubmissionName?: string;
}

export interface CaptureRequest {
  finger: string;
  fingerSector: string;
  storageMode: "session" | "temporary";
  triggerQualityAssessment: QualityAssessment | null;
  /** For a temporary capture. */
  destination?: UploadDestination;
}

/** The live quality result that was on screen when the photo was taken. */
export type TriggerQualityAssessment = QualityAssessment;

export interface CaptureMeasurement {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
  type: string | null;
}

export interface BestMomentRecord {
  enabled: boolean;
  candidateCount: number;
  selectedIndex: number;
  selectedOffsetMs: number;
  score: number | null;
  selectionReason: "best-score" | "single-frame" | "fallback";
}

export interface ImageMirroring {
  horizontal: boolean;
  vertical: boolean;
}

export interface CaptureMetadata {
  captureUuid?: string;
  timestamp: string;
  finger: string;
  fingerSector: string;
  dimension?: { width: number; height: number };
  magnification?: number | null;
  /** Width of the whole frame in millimetres. */
  wholeWidthMillimeters?: number | null;
  cameraControls?: { property: number; value: number; flags: number }[];
  imageMirroring?: ImageMirroring;
  deviceName?: string;
  deviceId?: string;
  sourceName?: string;
  warning?: string | null;
  calibrationSource?: "automatic" | "manual" | "recommended" | null;
  focusPosition?: number | null;
  calibrationFromFocusCache?: true;
  mode?: number | null;
  digitalZoomStatus?: number | null;
  digitalZoomFactor?: number | null;
  triggerQualityAssessment?: TriggerQualityAssessment | null;
  bestMoment?: BestMomentRecord;
  perceptualHash?: string;
  measurements?: CaptureMeasurement[];
}

export interface CaptureRecord extends Partial<UploadDestination> {
  id: string;
  path: string;
  fileName: string;
  mediaType?: "video";
  sessionPath: string;
  storageMode: "session" | "temporary";
  metadata: CaptureMetadata;
}

export interface SessionInfo {
  sessionPath: string;
  capturesCount: number;
  captures: CaptureRecord[];
  cancelled?: boolean;
  invalidReason?: "no-capture-images";
}

/** The finger and sector of the next photo. */
export interface CapturePosition {
  finger: FingerType;
  fingerSector: FingerSector;
}

export interface SessionLoadProgress {
  stage: "started" | "loading" | "completed" | "error";
  sessionPath: string;
  processed: number;
  total: number;
  loaded: number;
  fileName: string | null;
}

export interface RemoveCaptureRequest {
  id?: string;
  path?: string;
  /** An upload without a response may have created an image of the photo, which must be deleted, too. */
  mayBeStored?: boolean;
}

export interface RemoveCaptureResult {
  removed: boolean;
  captureId: string | null;
  capturesCount: number;
  sessionPath: string;
}

export interface OpenSessionFolderResult {
  ok: boolean;
  message: string;
}

export interface SaveMeasurementsRequest {
  id?: string;
  path?: string;
  measurements: CaptureMeasurement[];
}

export interface VideoRecordingStartOptions {
  finger?: string;
  fingerSector?: string;
  maxDurationSeconds?: number | null;
  bitrate?: number;
}

export interface VideoRecordingStatus {
  available: boolean;
  recording: boolean;
  outputPath: string | null;
  error: string | null;
  encoderName: string | null;
  encoderAcceleration: "hardware" | "software" | "unknown";
  conversionBackend: "d3d11" | "metal" | "cpu" | "unknown";
  accelerationFallbackReason: string | null;
  framesWritten: number;
  framesDropped: number;
  durationMs: number;
  width: number;
  height: number;
  frameRate: number;
  bitrate: number;
  durationLimitMs: number | null;
  stoppedAutomatically: boolean;
  metadataSaved?: boolean;
}

export interface TemporaryCaptureCloseState {
  unsavedCount: number;
  operationInFlight: boolean;
}
