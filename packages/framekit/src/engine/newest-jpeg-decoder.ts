import { type ChildProcess, spawn } from "node:child_process";
import { captureTimeMs } from "../frames/frame-store.ts";

/** Corrupt pictures are dropped. If most of this many first pictures are corrupt, decoding becomes lenient. */
const FIRST_PICTURES = 30;
/**
 * A picture that takes longer counts as dropped without an error message. Without frames for three seconds, the program
 * would give up the camera.
 */
const DECODING_TIMEOUT_MS = 1000;

/** The value of ffmpeg's `-err_detect` that drops corrupt pictures. */
export const STRICT_DECODING = "explode";

/** The same arguments with lenient decoding, for a camera whose pictures are all slightly corrupt. */
const lenientArgs = (args: string[]) => args.map((arg) => (arg === STRICT_DECODING ? "ignore_err" : arg));

/** The origin of a decoded picture. */
export interface PictureSource {
  /** Undefined if the picture was decoded too late to know which JPEG it shows. */
  jpeg?: Uint8Array;
  timestampMs: number;
}

interface Needs {
  /** The arguments of an ffmpeg process that reads an "mpjpeg" stream and logs nothing but errors. */
  args: string[];
  /** Returns the reader of a process's output, which calls `takeSource` once for each picture. */
  openOutput(takeSource: () => PictureSource): (chunk: Buffer) => void;
  onEnd(reason: string): void;
}

/**
 * Decodes one JPEG at a time. A JPEG that arrives meanwhile replaces the one that waits, so a busy computer shows fewer
 * pictures instead of late ones.
 */
export class NewestJpegDecoder {
  readonly #needs: Needs;
  #process: ChildProcess;
  #waiting: Required<PictureSource> | undefined;
  /** The picture that is being decoded. */
  #current: PictureSource | undefined;
  #started = 0;
  #decoded = 0;

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#process = this.#open(needs.args);
  }

  /** The JPEG must not change afterwards. */
  decode(jpeg: Uint8Array, timestampMs: number): void {
    this.#waiting = { jpeg, timestampMs };
    if (this.#current && timestampMs - this.#current.timestampMs > DECODING_TIMEOUT_MS)
      this.#current = undefined;
    this.#decodeNext();
  }

  stop(): void {
    this.#process.removeAllListeners("close");
    this.#process.stdout?.destroy();
    this.#process.kill("SIGKILL");
  }

  /** The first bytes of the current picture have arrived. */
  #pictureDecoded(): PictureSource {
    const source = this.#current ?? { timestampMs: captureTimeMs() };
    this.#decoded++;
    this.#current = undefined;
    this.#decodeNext();
    return source;
  }

  #open(args: string[]): ChildProcess {
    const program = spawn("ffmpeg", args, { stdio: "pipe", windowsHide: true });
    let log = "";
    program.stdout.on(
      "data",
      this.#needs.openOutput(() => this.#pictureDecoded()),
    );
    program.stderr.setEncoding("utf8").on("data", (text: string) => {
      log = text;
      // The last of several lines about a corrupt picture, such as "Error while decoding stream". A picture that is
      // decoded leniently has only the others.
      if (!/decod/i.test(text)) return;
      this.#current = undefined;
      this.#decodeNext();
    });
    // The end of the process is more informative than the broken pipe that accompanies it.
    program.stdin.on("error", () => {});
    program.on("error", (error) => this.#needs.onEnd(error.message));
    program.on("close", () => this.#needs.onEnd(log.trim()));
    return program;
  }

  #decodeNext(): void {
    if (!this.#waiting || this.#current) return;
    const { jpeg } = this.#waiting;
    this.#current = this.#waiting;
    this.#waiting = undefined;
    if (this.#started++ === FIRST_PICTURES && this.#decoded < FIRST_PICTURES / 2) {
      this.stop();
      this.#process = this.#open(lenientArgs(this.#needs.args));
    }
    const input = this.#process.stdin!;
    input.cork();
    input.write(`--frame\r\nContent-Type: image/jpeg\r\nContent-Length: ${jpeg.length}\r\n\r\n`);
    input.write(jpeg);
    input.write("\r\n");
    input.uncork();
  }
}
