import { MalformedFileError, type TemplateData, TemplateHandler, TemplateSyntaxError } from "easy-template-x";
import { BadRequestError } from "./bad-request.ts";
import { ImageLoader } from "./images.ts";

const RENDER_TIMEOUT_MS = 60_000;

/** Characters that XML 1.0 forbids. A document that contains one does not open. */
const INVALID_XML_CHARACTERS = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu;

export interface RendererConfig {
  /** URL prefixes of the images that may be loaded. A prefix that ends in ":" allows every port. */
  allowedURIPrefixesToLoad: string[];
  timeoutMs?: number;
}

export type RenderResult =
  { status: "OK"; data: Buffer } | { status: "BAD_REQUEST" | "TIMEOUT" | "ERROR"; messages: string[] };

/** The render function takes `{ template, data }`, with the template as Base64, and never rejects. */
export function createRenderer(config: RendererConfig): (request: unknown) => Promise<RenderResult> {
  return async (request) => {
    const timeout = AbortSignal.timeout(config.timeoutMs ?? RENDER_TIMEOUT_MS);
    try {
      if (!isRecord(request) || typeof request.template !== "string" || !isRecord(request.data)) {
        throw new BadRequestError("A request needs a template and data");
      }
      const data = await prepare(request.data, new ImageLoader(config.allowedURIPrefixesToLoad, timeout));
      const template = Buffer.from(request.template, "base64");
      return { status: "OK", data: await new TemplateHandler().process(template, data as TemplateData) };
    } catch (error) {
      const messages = [(error as Error).message];
      if (timeout.aborted) return { status: "TIMEOUT", messages };
      const isBadRequest = [BadRequestError, MalformedFileError, TemplateSyntaxError].some(
        (type) => error instanceof type,
      );
      return { status: isBadRequest ? "BAD_REQUEST" : "ERROR", messages };
    }
  };
}

/** Cleans every text and replaces every image reference with the image. */
async function prepare(value: unknown, images: ImageLoader): Promise<unknown> {
  if (typeof value === "string") return value.replace(INVALID_XML_CHARACTERS, "");
  if (Array.isArray(value)) return Promise.all(value.map((item) => prepare(item, images)));
  if (!isRecord(value)) return value;
  const fields = Object.entries(value).map(async ([key, field]) => [key, await prepare(field, images)]);
  const record = Object.fromEntries(await Promise.all(fields));
  if (!("_type" in record)) return record;
  // The library's other content types include raw XML.
  if (record._type !== "image") throw new BadRequestError(`Unsupported content type: ${record._type}`);
  return images.load(record);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
