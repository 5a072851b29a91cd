import { fileUrlFromPath } from "../core/addresses.ts";
import { icon } from "../core/icon.ts";
import { type PageCapture, state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { decodeVideoThumbnail } from "./video-frame.ts";

const MAX_CACHED = 128;
/** A video that gave no picture is tried again after this time. */
const FAILURE_HOLDS_MS = 30_000;
const RECORDING_PAUSE_MS = 250;

interface VideoThumbnailEntry {
  /** None after a failure. */
  image: string | null;
  created: number;
}

interface Subscriber {
  apply(image: string | null): void;
  /** Whether the picture is still wanted. */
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

/** Gives a video's picture, now or once it is made. */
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

/** Makes the next picture that is still wanted: one at a time, and none while a recording needs the processor. */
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

/** By tile, what asks for its picture; used once. */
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
    // Both, as the tiles stand in a list that scrolls by itself.
    { rootMargin: "100px", scrollMargin: "100px" },
  );
  videoThumbnailObservers.set(tile, request);
  videoThumbnailObserver.observe(tile);
}

/** A tile with a still picture of a video, made when the tile comes near the visible part of its list. */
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

/** For tiles that leave the page: those that never came into view ask for nothing any more. */
export function releaseVideoThumbnails(container: Element) {
  container.querySelectorAll(".video-thumbnail").forEach(forgetTile);
}

/** By video element, its latest request for a poster. */
const videoPosterTokens = new WeakMap<HTMLVideoElement, object>();

export function clearCaptureVideoPoster(video: HTMLVideoElement) {
  videoPosterTokens.delete(video);
  video.removeAttribute("poster");
}

/** Shows the video's picture until it is played. */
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
