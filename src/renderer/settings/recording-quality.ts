/*
 * Fills the recording quality list with a bitrate for each preset and estimates the file size.
 * Figures are first computed for a reference mode, then again once the API reports the format of
 * the selected camera. The module keeps that format, so a later change of preset is estimated with
 * the same mode.
 */
import type { CameraFormat } from "../../shared/contract/index.ts";
import {
  DEFAULT_PRESET,
  normalizePreset,
  PRESETS,
  recordingFrameRate,
  targetBitrate,
} from "../../shared/video-recording-quality.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { translate, translateWithParams } from "../core/translate.ts";

const REFERENCE_MODE = { width: 1920, height: 1080, frameRate: 30 };

let cameraMode: CameraFormat | null = null;
/**
 * Incremented by each full rendering, so an answer can tell whether a newer one has begun.
 */
let renderGeneration = 0;

export function selectedRecordingPreset(): number {
  return normalizePreset(Number(dom.settingVideoRecordingQuality.value));
}

export function renderRecordingQualityOptions(preset = selectedRecordingPreset()) {
  const { width, height, frameRate } = cameraMode ?? REFERENCE_MODE;
  const megabits = (id: number) => targetBitrate(id, width, height, frameRate) / 1_000_000;
  const words: Record<number, string> = {
    1: translate("recordingQualityLowest"),
    [DEFAULT_PRESET]: translate("recordingQualityHighest"),
  };
  dom.settingVideoRecordingQuality.replaceChildren(
    ...PRESETS.map(({ id }) => {
      // Presets without a word drop that part, leaving no doubled separator.
      const label = [`${id}/10`, words[id], `${megabits(id)} Mbps`].filter(Boolean).join(" · ");
      return new Option(label, String(id), false, id === preset);
    }),
  );
  const mode = translate(cameraMode ? "recordingQualityCurrentMode" : "recordingQualityExampleMode");
  const estimate = translateWithParams("recordingQualityEstimate", "", {
    rate: megabits(preset),
    size: Math.round((megabits(preset) * 60) / 8),
  });
  dom.settingVideoRecordingQualityEstimate.textContent = `${mode}: ${width} × ${height}, ${recordingFrameRate(frameRate)} fps. ${estimate}`;
}

/** Lists the presets with bitrates for a reference mode, then for the camera's mode once that is known. */
export async function renderRecordingQualitySettings() {
  const generation = ++renderGeneration;
  const cameraKey = state.selectedCameraKey;
  cameraMode = null;
  renderRecordingQualityOptions(normalizePreset(state.settings.videoRecordingQualityPreset));
  if (!cameraKey) return;
  try {
    const { selection } = unwrapResult(await OrbelleDesktopAPI.getCameraDiagnostics());
    // A late answer must not overwrite a newer rendering or describe a camera that is no longer
    // selected.
    if (generation !== renderGeneration || cameraKey !== state.selectedCameraKey) return;
    if (!selection?.format?.width || !selection.format.height) return;
    cameraMode = selection.format;
    // Without an argument this keeps the preset now selected, including one picked during the
    // wait.
    renderRecordingQualityOptions();
  } catch {
    // Keep the reference mode.
  }
}
