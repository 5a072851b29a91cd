import { type ImageContent, MimeType } from "easy-template-x";
import sharp from "sharp";
import { BadRequestError } from "./bad-request.ts";

/** Image pixels per layout pixel: 288 dpi, enough for print. */
const RESOLUTION_FACTOR = 3;
/** Bounds the number of full-size photos in memory. */
const PARALLEL_LOADS = 4;

export interface ImageReference {
  uri: string;
  /** The box that the image fits into, in pixels at 96 dpi. */
  maxWidth: number;
  maxHeight: number;
  altText?: string;
}

/** Compares parsed URLs: as text, "http://127.0.0.1:@example.com/" also begins with "http://127.0.0.1:". */
function isAllowed(uri: string, prefix: string): boolean {
  if (!URL.canParse(uri)) return false;
  const url = new URL(uri);
  const allowed = new URL(prefix);
  return (
    url.protocol === allowed.protocol &&
    url.hostname === allowed.hostname &&
    (prefix.endsWith(":") || url.port === allowed.port) &&
    url.pathname.startsWith(allowed.pathname)
  );
}

/** Loads the images of one report. */
export class ImageLoader {
  readonly #allowedPrefixes: string[];
  readonly #signal: AbortSignal;
  readonly #queues: Promise<unknown>[] = Array.from({ length: PARALLEL_LOADS }, () => Promise.resolve());

  constructor(allowedPrefixes: string[], signal: AbortSignal) {
    this.#allowedPrefixes = allowedPrefixes;
    this.#signal = signal;
  }

  load(reference: ImageReference): Promise<ImageContent> {
    if (!this.#allowedPrefixes.some((prefix) => isAllowed(reference.uri, prefix))) {
      throw new BadRequestError("An image has a URL that is not allowed");
    }
    if (!(reference.maxWidth >= 1 && reference.maxHeight >= 1)) {
      throw new BadRequestError("An image needs maxWidth and maxHeight");
    }
    const image = this.#queues.shift()!.then(() => this.#download(reference));
    this.#queues.push(image);
    return image;
  }

  async #download({ uri, maxWidth, maxHeight, altText }: ImageReference): Promise<ImageContent> {
    const response = await fetch(uri, { redirect: "error", signal: this.#signal });
    if (!response.ok) throw new Error(`An image could not be loaded: HTTP ${response.status}`);
    const { data, info } = await sharp(await response.arrayBuffer())
      .autoOrient()
      .resize(Math.round(maxWidth * RESOLUTION_FACTOR), Math.round(maxHeight * RESOLUTION_FACTOR), {
        fit: "inside",
        withoutEnlargement: true,
      })
      .flatten({ background: "white" })
      .jpeg({ quality: 90 })
      .toBuffer({ resolveWithObject: true });
    const scale = Math.min(maxWidth / info.width, maxHeight / info.height);
    const size = { width: Math.round(info.width * scale), height: Math.round(info.height * scale) };
    // The library writes this text into an XML attribute without escaping it.
    const description = altText?.replace(/["<>&]/g, "");
    return { _type: "image", source: data, format: MimeType.Jpeg, altText: description, ...size };
  }
}
