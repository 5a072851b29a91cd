// A minimal HTTP client and photos for the server's tests.
import { randomUUID } from "node:crypto";
import { injectCaptureExif } from "@quillon/framekit/exif";
import sharp from "sharp";

/**
 * A 640 by 480 JPEG in a single colour whose EXIF data carries userComment. Changing only the
 * background gives another picture with the same comment, and changing only the comment gives the
 * same picture with other metadata.
 */
export async function photo(userComment = "", background = "#d9a08a"): Promise<Buffer<ArrayBuffer>> {
  const jpeg = await sharp({ create: { width: 640, height: 480, channels: 3, background } })
    .jpeg()
    .toBuffer();
  return Buffer.from(
    injectCaptureExif(jpeg, { imageDescription: "", model: "Scope 7", software: "", userComment }),
  );
}

export function imageForm(bytes: Uint8Array<ArrayBuffer>, fileName = "photo.jpeg"): FormData {
  const form = new FormData();
  form.append("image", new Blob([bytes], { type: "image/jpeg" }), fileName);
  form.append("evaluate", "true");
  return form;
}

export type Client = ReturnType<typeof client>;

/**
 * Paths are resolved against baseUrl, and callers write them without a leading slash.
 */
export function client(baseUrl: string, headers: Record<string, string> = {}) {
  /** A plain object is sent as JSON; a text or a form as it is. */
  async function send(
    method: string,
    path: string,
    body?: object | string,
    extra: Record<string, string> = {},
  ) {
    const isForm = body instanceof FormData;
    // A form gets no content type here because fetch has to set it, with the boundary that it
    // chose for the body. Later spreads win: extra replaces the client's own headers, and those
    // replace the default.
    const response = await fetch(new URL(path, baseUrl), {
      method,
      headers: { ...(isForm ? {} : { "content-type": "application/json" }), ...headers, ...extra },
      body: isForm || typeof body === "string" ? body : JSON.stringify(body),
    });
    const bytes = Buffer.from(await response.arrayBuffer());
    // For an answer that is not JSON, body ends up false or undefined, and the content is only in
    // bytes.
    const isJson = response.headers.get("content-type")?.includes("json");
    return {
      status: response.status,
      headers: response.headers,
      bytes,
      body: isJson && JSON.parse(`${bytes}`),
    };
  }

  async function ok(method: string, path: string, body?: object, extra?: Record<string, string>) {
    const response = await send(method, path, body, extra);
    // The answer's text goes into the message, so a failed test shows the server's error code.
    if (response.status >= 300) throw new Error(`${method} ${path}: ${response.status} ${response.bytes}`);
    return response.body;
  }

  return {
    headers,
    send,
    ok,
    get: (path: string) => ok("GET", path),
    create: async (path: string, body?: object): Promise<string> => (await ok("POST", path, body)).id,
    // Without a key, each call gets a new random one and counts as a separate upload. Pass the
    // same key again to repeat an upload.
    upload: (
      submissionId: string,
      form: object | string,
      position = "L2/quadrant/A",
      key: string = randomUUID(),
    ) =>
      send("POST", `submissions/${submissionId}/images/${position}`, form, { "idempotency-key": `"${key}"` }),

    /** Downloads the submission's images through their signed links, without credentials. */
    async storedPhotos(submissionId: string): Promise<Buffer[]> {
      // The answer maps image ids to links. Promise.all keeps the order of that map, whichever
      // download finishes first.
      const links = await ok("GET", `submissions/${submissionId}/images/files/size/FULL/presigned-url`);
      return Promise.all(
        Object.values<{ url: string }>(links).map(async ({ url }) =>
          Buffer.from(await (await fetch(url)).arrayBuffer()),
        ),
      );
    },
  };
}
