import { jwtVerify, SignJWT } from "jose";
import { forbidden } from "../errors.ts";
import type { ImageKey } from "./image-files.ts";

export const DOWNLOAD_PATH = "/download/file/presigned";
/** As long as a local session: the capture screen keeps its links while a capillaroscopy is open. */
const LIFETIME = "30d";

/** Signed links, with which one image can be downloaded without a session. */
export class DownloadLinks {
  readonly #baseUrl: string;
  readonly #secret: Uint8Array;

  constructor(baseUrl: string, secret: string) {
    this.#baseUrl = baseUrl;
    this.#secret = new TextEncoder().encode(secret);
  }

  async sign({ submissionId, imageId }: ImageKey, baseUrl = this.#baseUrl): Promise<string> {
    const token = await new SignJWT({ submissionId, imageId })
      .setProtectedHeader({ alg: "HS256" })
      .setExpirationTime(LIFETIME)
      .sign(this.#secret);
    return `${baseUrl}?token=${token}`;
  }

  async verify(token: string): Promise<ImageKey> {
    try {
      return (await jwtVerify<ImageKey>(token, this.#secret, { algorithms: ["HS256"] })).payload;
    } catch {
      throw forbidden("The download link is invalid or has expired");
    }
  }
}
