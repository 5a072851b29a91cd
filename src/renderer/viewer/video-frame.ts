const DECODE_TIMEOUT_MS = 10_000;
const MAX_WIDTH = 480;
const MAX_HEIGHT = 360;
/** Brightness (0 to 255) below which a frame may be a black lead-in. */
const DARK = 8;

interface Sample {
  image: string | null;
  brightness: number;
}

/** Waits for an event of the video. Rejects on a media error or a timeout. */
function waitForEvent(video: HTMLVideoElement, event: "loadeddata" | "seeked", signal: AbortSignal) {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    signal.addEventListener("abort", reject, { once: true });
    video.addEventListener(event, resolve, { once: true, signal });
    video.addEventListener("error", reject, { once: true, signal });
  });
}

async function seek(video: HTMLVideoElement, time: number, signal: AbortSignal) {
  if (Math.abs(video.currentTime - time) < 0.001) return;
  video.currentTime = time;
  await waitForEvent(video, "seeked", signal);
}

function sampleFrame(video: HTMLVideoElement): Sample {
  const { videoWidth, videoHeight } = video;
  const scale = Math.min(1, MAX_WIDTH / videoWidth, MAX_HEIGHT / videoHeight);
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(videoWidth * scale));
  canvas.height = Math.max(1, Math.round(videoHeight * scale));
  const context = canvas.getContext("2d", { willReadFrequently: true })!;
  context.drawImage(video, 0, 0, canvas.width, canvas.height);
  const { data } = context.getImageData(0, 0, canvas.width, canvas.height);
  let sum = 0;
  for (let i = 0; i < data.length; i += 4) sum += Math.max(data[i]!, data[i + 1]!, data[i + 2]!);
  return { image: canvas.toDataURL("image/jpeg", 0.85), brightness: sum / (data.length / 4) };
}

/** Times to sample, in order, until a frame is not dark. */
function sampleTimes(duration: number): number[] {
  if (!Number.isFinite(duration) || duration <= 0) return [0];
  const first = Math.min(1, duration * 0.1);
  return duration > 0.1 ? [first, duration * 0.5, duration * 0.9] : [first];
}

/** Resolves to a thumbnail as a data URL, or to null when no frame could be decoded. */
export async function decodeVideoThumbnail(source: string): Promise<string | null> {
  const video = document.createElement("video");
  const signal = AbortSignal.timeout(DECODE_TIMEOUT_MS);
  let best: Sample = { image: null, brightness: -1 };
  try {
    Object.assign(video, { muted: true, playsInline: true, preload: "auto", src: source });
    await waitForEvent(video, "loadeddata", signal);
    for (const time of video.videoWidth > 0 ? sampleTimes(video.duration) : []) {
      await seek(video, time, signal);
      const sample = sampleFrame(video);
      if (sample.brightness > best.brightness) best = sample;
      if (sample.brightness >= DARK) break;
    }
  } catch {
    // Use the best frame so far.
  }
  // Releases the decoder and the file.
  video.removeAttribute("src");
  video.load();
  return best.image;
}
