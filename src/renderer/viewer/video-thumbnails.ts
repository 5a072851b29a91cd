import { fileUrlFromPath } from "../core/addresses.ts";
import { icon } from "../core/icon.ts";
import { type PageCapture, state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { decodeVideoThumbnail } from "./video-frame.ts";

const MAX_CACHED = 128;
/** A failed thumbnail is retried after this time. */
const FAILURE_HOLDS_MS = 30_000;
const RECORDING_PAUSE_MS = 250;

interface VideoThumbnailEntry {
  /** Null after a failure. */
  image: string | null;
  created: number;
}

interface Subscriber {
  apply(image: string | null): void;
  /** Whether the subscriber still needs the thumbnail. */
  current(): boolean;
}

interface VideoThumbnailJob {
  source: string;
  subscribers: Subscriber[];
}

/** The least recently used first. */
const videoThumbnailCache = new Map<string, VideoThumbnailEntry>();
const videoThumbnailJobs = new Map<string, VideoThumbnailJob>();
let videoThumbnailBusy = false;
let videoThumbnailTimer: ReturnType<typeof setTimeout> | undefined;

function cacheThumbnail(key: string, entry: VideoThumbnailEntry) {
  videoThumbnailCache.delete(key);
  videoThumbnailCache.set(key, entry);
  if (videoThumbnailCache.size > MAX_CACHED)
    videoThumbnailCache.delete(videoThumbnailCache.keys().next().value!);
}

/** Passes the thumbnail to the subscriber, from the cache or once it is decoded. */
function requestVideoThumbnail({ id, path }: PageCapture, subscriber: Subscriber) {
  const source = fileUrlFromPath(path);
  const key = JSON.stringify([source, id]);
  const cached = videoThumbnailCache.get(key);
  if (cached && (cached.image || Date.now() - cached.created < FAILURE_HOLDS_MS)) {
    cacheThumbnail(key, cached);
    if (subscriber.current()) subscriber.apply(cached.image);
    return;
  }
  const job = videoThumbnailJobs.get(key) ?? { source, subscribers: [] };
  job.subscribers.push(subscriber);
  videoThumbnailJobs.set(key, job);
  scheduleVideoThumbnails();
}

function scheduleVideoThumbnails(delay = 0) {
  if (videoThumbnailBusy || videoThumbnailTimer !== undefined) return;
  videoThumbnailTimer = setTimeout(() => void pumpVideoThumbnails(), delay);
}

/** Decodes the next thumbnail that is still needed: one at a time, and none during a recording. */
async function pumpVideoThumbnails() {
  videoThumbnailTimer = undefined;
  for (const [key, job] of videoThumbnailJobs) {
    job.subscribers = job.subscribers.filter((subscriber) => subscriber.current());
    if (job.subscribers.length === 0) videoThumbnailJobs.delete(key);
  }
  const [next] = videoThumbnailJobs;
  if (!next) return;
  if (state.videoRecording.recording) {
    scheduleVideoThumbnails(RECORDING_PAUSE_MS);
    return;
  }
  const [key, job] = next;
  videoThumbnailBusy = true;
  const image = await decodeVideoThumbnail(job.source);
  videoThumbnailBusy = false;
  cacheThumbnail(key, { image, created: Date.now() });
  videoThumbnailJobs.delete(key);
  for (const subscriber of job.subscribers) if (subscriber.current()) subscriber.apply(image);
  scheduleVideoThumbnails();
}

/** The callback that requests each tile's thumbnail. Called at most once. */
const videoThumbnailObservers = new WeakMap<Element, () => void>();
let videoThumbnailObserver: IntersectionObserver | undefined;

function forgetTile(tile: Element) {
  videoThumbnailObserver?.unobserve(tile);
  videoThumbnailObservers.delete(tile);
}

function observeTile(tile: Element, request: () => void) {
  videoThumbnailObserver ??= new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue;
        const ask = videoThumbnailObservers.get(target);
        forgetTile(target);
        ask?.();
      }
    },
    // `scrollMargin` too, because the tiles are in a nested scroll container.
    { rootMargin: "100px", scrollMargin: "100px" },
  );
  videoThumbnailObservers.set(tile, request);
  videoThumbnailObserver.observe(tile);
}

/** A video's thumbnail tile. The image is decoded when the tile scrolls near the visible area. */
export function createCaptureVideoThumbnail(capture: PageCapture): HTMLElement {
  const tile = document.createElement("div");
  tile.className = "video-thumbnail";
  tile.role = "img";
  tile.ariaLabel = capture.fileName || translate("selectedVideoAria");
  const picture = document.createElement("img");
  picture.alt = "";
  picture.hidden = true;
  const play = document.createElement("span");
  play.className = "capture-card-play";
  play.append(icon("#icon-play"));
  tile.append(picture, play);
  observeTile(tile, () =>
    requestVideoThumbnail(capture, {
      current: () => tile.isConnected,
      apply(image) {
        if (image) picture.src = image;
        picture.hidden = !image;
        if (image) return;
        tile.classList.add("preview-unavailable");
        tile.title = `${capture.fileName} (${translate("capturePreviewUnavailable", "preview unavailable")})`;
      },
    }),
  );
  return tile;
}

/** Stops observing the tiles in a container that is about to be emptied. */
export function releaseVideoThumbnails(container: Element) {
  container.querySelectorAll(".video-thumbnail").forEach(forgetTile);
}

/** Identifies each video element's latest poster request. */
const videoPosterTokens = new WeakMap<HTMLVideoElement, object>();

export function clearCaptureVideoPoster(video: HTMLVideoElement) {
  videoPosterTokens.delete(video);
  video.removeAttribute("poster");
}

/** Uses the video's thumbnail as its poster. */
export function setCaptureVideoPoster(video: HTMLVideoElement, capture: PageCapture) {
  clearCaptureVideoPoster(video);
  const token = {};
  videoPosterTokens.set(video, token);
  requestVideoThumbnail(capture, {
    current: () => videoPosterTokens.get(video) === token,
    apply(image) {
      if (image) video.poster = image;
    },
  });
}
