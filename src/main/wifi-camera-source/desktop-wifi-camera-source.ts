import {
  WIFI_RETRY_MESSAGE,
  type WifiCameraEvent,
  type WifiCameraSource,
  type WifiCameraState,
  WifiCaptureHealth,
  type WifiCoreProbeReport,
  type WifiEncodedFrame,
  WifiH264AccessUnits,
  type WifiResolution,
  wifiFailureCategory,
} from "@quillon/framekit/wifi";
import type {
  CameraDescriptor,
  LedCapabilities,
  LedToggleResult,
  MicrotouchResult,
  VendorMagnification,
  WifiProbeReport,
} from "../../shared/contract/index.ts";
import type { WifiMicroscope } from "../camera/collaborators.ts";
import { FramePacer } from "./frame-pacer.ts";
import { type DecoderPage, H264Decoder } from "./h264-decoder.ts";
import { type DecodedJpeg, decodeWifiJpeg, JpegDecoder } from "./jpeg-decoder.ts";
import { validSize, wifiCameraInfo } from "./wifi-camera-info.ts";

const JPEG_PREVIEW_INTERVAL_MS = 33;
const WATCHDOG_INTERVAL_MS = 500;
const STALL_TIMEOUT_MS = 5000;
const MAX_FRAME_AGE_FOR_PHOTO_MS = 2000;

export interface WifiDecodedFrame {
  result: 0;
  /** Counts from 1 and is never reset. */
  sequence: number;
  width: number;
  height: number;
  bytesPerRow: number;
  pixelFormat: "rgba" | "bgra";
  /** Wall-clock time at which the decoded frame was accepted. */
  timestampMs: number;
  /** Monotonic time at which the frame was received from the network. */
  timestampMicroseconds: number;
  data: Uint8Array;
}

type Pixels = Omit<WifiDecodedFrame, "result" | "sequence" | "bytesPerRow" | "timestampMs">;

type CameraJpeg = Pick<WifiDecodedFrame, "width" | "height" | "sequence" | "timestampMs" | "data"> & {
  mimeType: "image/jpeg";
};

export interface WifiSourceCallbacks {
  frame(frame: WifiDecodedFrame): void;
  event(event: WifiCameraEvent): void;
  state(state: WifiCameraState): void;
  /** The stream has stalled and is being reconnected. */
  recovering(message: string): void;
  /** A terminal failure. */
  error(message: string): void;
}

/** Decodes the stream of the selected Wi-Fi camera, detects stalls, and keeps the latest frame for photos. */
export class DesktopWifiCameraSource implements WifiMicroscope {
  cameras: CameraDescriptor[] = [];
  lastProbeReport: WifiCoreProbeReport | null = null;
  health = new WifiCaptureHealth();

  readonly #source: WifiCameraSource;
  readonly #openDecoderPage: () => DecoderPage;
  readonly #callbacks: WifiSourceCallbacks;
  readonly #h264 = new WifiH264AccessUnits();
  readonly #jpegPacer = new FramePacer();
  /** Incremented by every `select`, `stop` and `close`. */
  #operation = 0;
  #boundKey: string | null = null;
  #preferred: WifiResolution | undefined;
  #protocol: string | null = null;
  #sequence = 0;
  #latest: WifiDecodedFrame | null = null;
  #encoded: CameraJpeg | null = null;
  #decoder: H264Decoder | null = null;
  #jpegDecoder: JpegDecoder | null = null;
  #recording = false;
  #watchdog: NodeJS.Timeout | undefined;
  #lastDecodedAt: number | null = null;
  #lastFailure: string | null = null;
  #ledMode = 1;
  #microtouchEnabled = true;
  #amr: VendorMagnification | null = null;

  constructor(source: WifiCameraSource, openDecoderPage: () => DecoderPage, callbacks: WifiSourceCallbacks) {
    this.#source = source;
    this.#openDecoderPage = openDecoderPage;
    this.#callbacks = callbacks;
    source.onEvent((event) => this.#boundKey && this.#handleEvent(event));
    source.onState((state) => this.#boundKey && this.#handleState(state));
    source.onFrame((frame) => this.#boundKey && this.#handleFrame(frame));
  }

  /** The frame rate that the camera announces for its stream; 0 if unknown. */
  get framesPerSecond(): number {
    return this.#source.state.videoSize?.framesPerSecond ?? 0;
  }

  async probe(): Promise<WifiProbeReport> {
    const report = await this.#source.probe();
    this.lastProbeReport = report;
    this.cameras = report.cameras.map(wifiCameraInfo);
    return { cameras: this.cameras, failures: report.failures.length };
  }

  cancelProbe(): Promise<void> {
    return this.#source.cancelProbe();
  }

  forgetCameras(): void {
    this.cameras = [];
  }

  /** Without `preferred`, the camera streams in its native mode. */
  async select(key: string, preferred?: WifiResolution): Promise<void> {
    this.#unbind();
    const operation = this.#operation;
    this.#protocol = this.cameras.find((camera) => camera.key === key)?.wifi?.protocol ?? null;
    this.health = new WifiCaptureHealth();
    this.#lastFailure = null;
    this.#preferred = preferred;
    this.#boundKey = key;
    this.#ledMode = 1;
    this.#watchdog = setInterval(() => this.#checkProgress(key), WATCHDOG_INTERVAL_MS).unref();
    try {
      await this.#source.select(key, preferred);
    } catch (error) {
      if (operation === this.#operation) this.#unbind();
      throw error;
    }
  }

  stop(): Promise<void> {
    this.#unbind();
    return this.#source.select();
  }

  close(): Promise<void> {
    this.#unbind();
    return this.#source.close();
  }

  diagnostics(): Record<string, unknown> {
    return {
      protocol: this.#protocol,
      connected: this.#source.state.connected,
      streaming: this.#lastDecodedAt !== null,
      lastFailure: this.#lastFailure,
      ...this.health.snapshot(),
    };
  }

  setRecording(active: boolean): void {
    this.#recording = active;
    this.#decoder?.setRecording(active);
  }

  captureFrame(): WifiDecodedFrame | null {
    return this.#copyIfCurrent(this.#latest);
  }

  encodedFrame(): CameraJpeg | null {
    return this.#copyIfCurrent(this.#encoded);
  }

  /** Asks the camera for a still picture. Null if none arrives in time. The stream does not contain it. */
  async snapshot() {
    const data = await this.#source.captureJpeg();
    const picture = data && (await decodeWifiJpeg(data).catch(() => null));
    if (!picture) return null;
    const { width, height, pixels } = picture;
    return {
      jpeg: { width, height, mimeType: "image/jpeg", data: new Uint8Array(data) },
      pixels: {
        width,
        height,
        bytesPerRow: width * 4,
        pixelFormat: "bgra" as const,
        data: new Uint8Array(pixels),
      },
    };
  }

  magnification(): VendorMagnification | null {
    return this.#amr;
  }

  ledCapabilities(): LedCapabilities {
    const { hasLedControl, ledModeCount } = this.#source.state.capabilities;
    return {
      supported: hasLedControl && ledModeCount > 0,
      controllableLedsCount: Math.max(0, ledModeCount - 1),
      ledModes: Array.from({ length: ledModeCount }, (_, mode) => mode),
    };
  }

  /** Steps to the next LED mode. Mode 0 is off. */
  async toggleLed(): Promise<LedToggleResult> {
    const { supported, ledModes } = this.ledCapabilities();
    if (!supported) return { supported: false, toggled: false, ledOn: null };
    const mode = (this.#ledMode + 1) % ledModes.length;
    await this.#source.setLed(mode);
    this.#ledMode = mode;
    return { supported: true, toggled: true, ledOn: mode !== 0 };
  }

  /** Switches the capture button on or off, also for later selections. */
  setMicrotouch(enabled: boolean): MicrotouchResult {
    this.#microtouchEnabled = enabled;
    return { supported: this.#source.state.capabilities.hasHardwareCaptureButton, enabled };
  }

  /**
   * The last frame may show the previous finger, so it must not become a photo if no other follows. A stream that
   * waits for its next key frame delivers data but no frames.
   */
  #copyIfCurrent<Frame extends { data: Uint8Array }>(frame: Frame | null): Frame | null {
    if (!frame || performance.now() - this.#lastDecodedAt! > MAX_FRAME_AGE_FOR_PHOTO_MS) return null;
    return { ...frame, data: new Uint8Array(frame.data) };
  }

  #handleEvent(event: WifiCameraEvent): void {
    if (event.type === "hardware-capture-pressed" && !this.#microtouchEnabled) return;
    if (event.type === "diagnostic" && event.message === WIFI_RETRY_MESSAGE) {
      this.health.count("reconnectAttempts");
    }
    if (event.type === "magnification-changed") {
      this.#amr = {
        sourceName: this.#source.state.camera?.name || "Dino-Lite",
        magnification: event.magnification,
        wholeWidthMillimeters: event.wholeWidthMillimeters,
        warning: null,
        warningKey: null,
        automatic: true,
      };
    }
    this.#callbacks.event(event);
  }

  #handleState(state: WifiCameraState): void {
    if (state.camera) this.#protocol = state.camera.protocol;
    if (!state.connected) {
      if (state.lastError) this.#lastFailure = wifiFailureCategory(new Error(state.lastError));
      this.#resetStream();
    }
    this.#callbacks.state(state);
  }

  #handleFrame({ codec, bytes, receivedAtMicroseconds }: WifiEncodedFrame): void {
    this.health.received(codec);
    try {
      if (codec === "jpeg") this.#decodeJpeg(bytes, receivedAtMicroseconds);
      else this.#decodeH264(bytes, receivedAtMicroseconds);
    } catch (error) {
      this.#failDecoding((error as Error).message);
    }
  }

  #decodeJpeg(jpeg: Uint8Array, receivedAt: number): void {
    if (!this.#recording && !this.#jpegPacer.admit(JPEG_PREVIEW_INTERVAL_MS)) {
      this.health.count("jpegPreviewSkipped");
      return;
    }
    this.#jpegDecoder ??= new JpegDecoder(() => this.#countDecodeError());
    const accept = ({ width, height, pixels: data }: DecodedJpeg) =>
      this.#acceptPixels(
        { width, height, data, pixelFormat: "bgra", timestampMicroseconds: receivedAt },
        jpeg,
      );
    if (!this.#jpegDecoder.offer(jpeg, this.#recording, accept)) this.health.count("decoderInputDropped");
  }

  #decodeH264(chunk: Uint8Array, receivedAt: number): void {
    this.#decoder ??= new H264Decoder(this.#openDecoderPage(), {
      frame: (width, height, data, timestampMicroseconds) =>
        this.#acceptPixels({ width, height, data, pixelFormat: "rgba", timestampMicroseconds }),
      error: (message) => this.#failDecoding(message),
      count: (name, amount) => this.health.count(name, amount),
    });
    const decoder = this.#decoder;
    decoder.setRecording(this.#recording);
    for (const unit of this.#h264.push(chunk, receivedAt)) {
      this.health.count("h264Pictures");
      decoder.offer(unit);
    }
  }

  /** A stream that stays damaged is reconnected by `#checkProgress`. */
  #countDecodeError(): void {
    this.health.count("decodeErrors");
    this.#lastFailure = "decode-error";
  }

  #failDecoding(message: string): void {
    this.#countDecodeError();
    this.#callbacks.error(message || "Wi-Fi frame could not be decoded");
  }

  #acceptPixels(pixels: Pixels, jpeg?: Uint8Array): void {
    const { width, height, data } = pixels;
    if (!validSize(width, height) || data.length !== width * height * 4) {
      throw new Error("Invalid decoded Wi-Fi frame size");
    }
    this.#lastDecodedAt = performance.now();
    this.health.decoded(width, height);
    const stamp = { sequence: ++this.#sequence, timestampMs: Date.now() };
    this.#latest = { result: 0, ...pixels, ...stamp, bytesPerRow: width * 4 };
    this.#encoded = jpeg ? { width, height, mimeType: "image/jpeg", data: jpeg, ...stamp } : null;
    this.#callbacks.frame(this.#latest);
  }

  /** Reconnects once per stall. Until the first frame, the camera service's first-frame timeout applies instead. */
  #checkProgress(key: string): void {
    if (this.#lastDecodedAt === null || performance.now() - this.#lastDecodedAt < STALL_TIMEOUT_MS) return;
    this.health.count("stallRecoveries");
    this.#lastFailure = "decoded-frame-timeout";
    this.#callbacks.recovering("Wi-Fi video stopped producing decoded frames; reconnecting");
    this.#resetStream();
    const operation = this.#operation;
    this.#source.select(key, this.#preferred).catch((error: Error) => {
      if (operation === this.#operation) this.#callbacks.error(error.message || "Wi-Fi recovery failed");
    });
  }

  #unbind(): void {
    this.#operation += 1;
    this.#boundKey = null;
    this.#recording = false;
    clearInterval(this.#watchdog);
    this.#resetStream();
  }

  /** Closing the decoders discards the frames and errors that are still on their way. */
  #resetStream(): void {
    this.#lastDecodedAt = null;
    this.#latest = null;
    this.#encoded = null;
    this.#amr = null;
    this.#h264.reset();
    this.#decoder?.close();
    this.#decoder = null;
    this.#jpegDecoder?.close();
    this.#jpegDecoder = null;
  }
}
