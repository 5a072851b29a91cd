import { EventEmitter } from "node:events";
import { setTimeout } from "node:timers/promises";
import { isJpeg } from "../jpeg/segments.ts";
import { type ConnectionListener, runConnection } from "./connection.ts";
import { CameraReplacedError, probeNetwork } from "./probe.ts";
import { HttpStatusError, httpRequest, PATHS, readBody, withTimeout } from "./sockets.ts";
import {
  type ListWifiNetworks,
  MAX_ENCODED_FRAME_BYTES,
  NO_WIFI_CAPABILITIES,
  WIFI_RETRY_MESSAGE,
  type WifiCamera,
  type WifiCameraEvent,
  type WifiCameraState,
  type WifiCoreProbeReport,
  type WifiEncodedFrame,
  type WifiNetwork,
  type WifiResolution,
} from "./types.ts";

const RETRY_DELAY_MS = 500;
const REQUEST_TIMEOUT_MS = 3000;
/** A still that takes longer can show what came into view after the request. */
const STILL_TIMEOUT_MS = 1000;
/** Repeating the request would not change these responses. */
const TERMINAL_STATUSES = [401, 403, 404];

const isTerminal = (error: Error) =>
  error instanceof CameraReplacedError ||
  (error instanceof HttpStatusError && TERMINAL_STATUSES.includes(error.status));

const RELEASED: WifiCameraState = {
  camera: null,
  connected: false,
  lastError: null,
  videoSize: null,
  capabilities: NO_WIFI_CAPABILITIES,
};

/** Finds Wi-Fi cameras and streams from the selected one, reconnecting until that camera is released. */
export class WifiCameraSource {
  readonly #networks: ListWifiNetworks;
  readonly #emitter = new EventEmitter<{
    event: [WifiCameraEvent];
    state: [WifiCameraState];
    frame: [WifiEncodedFrame];
  }>();
  #state = RELEASED;
  #report: WifiCoreProbeReport = { cameras: [], failures: [] };
  #probe: { cancellation: AbortController; result: Promise<WifiCoreProbeReport> } | null = null;
  #selection = new AbortController();

  constructor(networks: ListWifiNetworks) {
    this.#networks = networks;
  }

  get state(): Readonly<WifiCameraState> {
    return this.#state;
  }

  onEvent(handler: (event: WifiCameraEvent) => void): void {
    this.#emitter.on("event", handler);
  }

  onState(handler: (state: WifiCameraState) => void): void {
    this.#emitter.on("state", handler);
  }

  onFrame(handler: (frame: WifiEncodedFrame) => void): void {
    this.#emitter.on("frame", handler);
  }

  /** Joins a probe that is already running. A cancelled probe resolves to the previous report. */
  probe(): Promise<WifiCoreProbeReport> {
    if (!this.#probe) {
      const cancellation = new AbortController();
      const result = this.#probeNetworks(cancellation.signal).finally(() => {
        this.#probe = null;
      });
      this.#probe = { cancellation, result };
    }
    return this.#probe.result;
  }

  async cancelProbe(): Promise<void> {
    this.#probe?.cancellation.abort();
    await this.#probe?.result.catch(() => {});
  }

  /** Releases the selected camera and, given a key, connects to that camera in the background. */
  async select(key?: string, preferred?: WifiResolution): Promise<void> {
    const camera = [this.#state.camera, ...this.#report.cameras].find((known) => known?.stableId === key);
    this.#selection.abort();
    if (!key || !camera) {
      this.#setState(RELEASED);
      if (key) throw new Error("The Wi-Fi camera is no longer available");
      return;
    }
    this.#selection = new AbortController();
    const { signal } = this.#selection;
    const videoSize = preferred ?? camera.streamOptions[0]?.resolutions[0] ?? null;
    this.#setState({ ...RELEASED, camera, videoSize, capabilities: camera.capabilities });
    void this.#stream(camera, videoSize, signal);
  }

  /** Resolves to a still picture, or to nothing if the camera does not provide one in time. */
  async captureJpeg(): Promise<Uint8Array | undefined> {
    if (!this.#state.connected || !this.#state.camera?.described) return undefined;
    const body = await this.#request("GET", PATHS.still, STILL_TIMEOUT_MS).catch(() => undefined);
    return body && isJpeg(body) ? body : undefined;
  }

  async setLed(mode: number): Promise<void> {
    await this.#request("POST", `${PATHS.led}?mode=${mode}`);
  }

  async close(): Promise<void> {
    await Promise.all([this.select(), this.cancelProbe()]);
    this.#emitter.removeAllListeners();
  }

  async #probeNetworks(signal: AbortSignal): Promise<WifiCoreProbeReport> {
    const networks = await this.#networks();
    const results = await Promise.allSettled(networks.map((network) => this.#probeNetwork(network, signal)));
    if (signal.aborted) return this.#report;
    this.#report = { cameras: [], failures: [] };
    for (const [index, result] of results.entries()) {
      if (result.status === "fulfilled") this.#report.cameras.push(result.value);
      else this.#report.failures.push({ networkId: networks[index]!.id, message: result.reason.message });
    }
    return this.#report;
  }

  async #probeNetwork(network: WifiNetwork, signal: AbortSignal): Promise<WifiCamera> {
    const { camera } = this.#state;
    // The selected camera is not contacted again: many cameras serve only one client.
    if (camera?.networkId === network.id && camera.host === network.gateway) return camera;
    return probeNetwork(network, signal);
  }

  async #stream(camera: WifiCamera, mode: WifiResolution | null, signal: AbortSignal): Promise<void> {
    const listener: ConnectionListener = {
      connected: () => this.#setState({ ...this.#state, connected: true, lastError: null }),
      frame: (frame) => this.#emitter.emit("frame", frame),
      event: (event) => this.#emitter.emit("event", event),
    };
    while (!signal.aborted) {
      const error: Error = await runConnection(camera, mode, listener, signal).catch((thrown) => thrown);
      if (signal.aborted) return;
      if (isTerminal(error)) {
        this.#setState({ ...this.#state, connected: false });
        listener.event({ type: "disconnected", cause: error.message });
        return;
      }
      this.#setState({ ...this.#state, connected: false, lastError: error.message });
      listener.event({ type: "diagnostic", message: WIFI_RETRY_MESSAGE });
      await setTimeout(RETRY_DELAY_MS, undefined, { signal }).catch(() => {});
    }
  }

  async #request(method: "GET" | "POST", path: string, timeoutMs = REQUEST_TIMEOUT_MS): Promise<Buffer> {
    const { camera } = this.#state;
    if (!camera) throw new Error("No Wi-Fi camera is selected");
    return withTimeout(this.#selection.signal, timeoutMs, async (signal) =>
      readBody(await httpRequest(camera, method, path, signal), MAX_ENCODED_FRAME_BYTES),
    );
  }

  #setState(state: WifiCameraState): void {
    this.#state = state;
    this.#emitter.emit("state", state);
  }
}
