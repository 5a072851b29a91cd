// A microscope that lives inside the test: it makes its frames by the test's clock, does what it is told, and
// remembers what was done to it.
import { EventEmitter } from "node:events";
import type { CaptureLayer, DeviceFormat, FrameRead } from "@quillon/framekit";
import type { PortEvents, PortMessage, ShellWindow } from "@vistrel/shell";
import { CameraService, type CameraServiceOptions } from "../src/main/camera-service.ts";
import type { CameraStatusEvent } from "../src/shared/contract/camera.ts";
import type { EventChannel, Events } from "../src/shared/contract/channels.ts";

export interface FakeDevice {
  id: string;
  name: string;
  formats: DeviceFormat[];
  serialNumber?: string;
  /** By default the `id`, which names the port. */
  connectionId?: string;
}

export const MODES = {
  nv12: { width: 1920, height: 1080, frameRate: 30, type: "NV12" },
  yuy2: { width: 1920, height: 1080, frameRate: 30, type: "YUY2" },
  mjpg: { width: 1920, height: 1080, frameRate: 30, type: "MJPG" },
  rgb32: { width: 1920, height: 1080, frameRate: 30, type: "RGB32" },
  small: { width: 640, height: 480, frameRate: 30, type: "YUY2" },
} as const satisfies Record<string, DeviceFormat>;

export const MICROSCOPE: FakeDevice = {
  id: "usb-vid_f00d&pid_0990-1",
  name: "Optilia Digital",
  formats: [MODES.yuy2, MODES.small],
};

interface Running {
  device: number;
  format: DeviceFormat;
  nativeOutput: boolean;
  startedAt: number;
}

/**
 * One capture runs at a time, held in `running`. A start sets it, reads derive the frames from the
 * time since then, and a stop clears it. No timer is involved: frames exist only when somebody
 * asks for them.
 */
export class Microscope implements Partial<CaptureLayer> {
  readonly RESULT_NO = -256;
  readonly STATUS_AUTHORIZED = 3;
  backend: string;
  devices: FakeDevice[];
  /** Every start and stop, such as "start 0 YUY2 native". */
  calls: string[] = [];
  running: Running | null = null;
  /** The answer to a start; a failure is negative. */
  startResult: (format: DeviceFormat, nativeOutput: boolean) => number = () => 0;
  /** Replaces what a read answers; undefined leaves it to the microscope. */
  read: (usual: FrameRead) => FrameRead = (usual) => usual;
  /** Frames end here, as when the cable was pulled. */
  silentSince = Number.POSITIVE_INFINITY;
  slots: Uint8Array[] | undefined;
  releasedSlots: string[] = [];
  previewStarts: unknown[][] = [];

  constructor(backend = "linux-v4l2", devices: FakeDevice[] = [MICROSCOPE]) {
    this.backend = backend;
    this.devices = devices;
  }

  cameraBackend = () => this.backend;
  cameraInitialize = () => 0;
  cameraDevicesCount = () => this.devices.length;
  cameraDeviceUniqueId = (i: number) => this.devices[i]!.id;
  cameraDeviceModelId = () => "";
  cameraDeviceSerialNumber = (i: number) => this.devices[i]!.serialNumber ?? "";
  cameraDeviceConnectionId = (i: number) => this.devices[i]!.connectionId ?? this.devices[i]!.id;
  cameraDeviceName = (i: number) => this.devices[i]!.name;
  cameraDeviceFormats = (i: number) => this.devices[i]!.formats;

  cameraStartCapture = (
    device: number,
    _width: number,
    _height: number,
    formatIndex: number,
    native: boolean,
  ) => {
    // The requested width and height are ignored, and the index into the device's formats decides
    // alone.
    const format = this.devices[device]!.formats[formatIndex]!;
    this.calls.push(`start ${device} ${format.type} ${native ? "native" : "converted"}`);
    const result = this.startResult(format, native);
    // A failed start is recorded in `calls` but leaves `running` as it was.
    if (result >= 0) this.running = { device, format, nativeOutput: native, startedAt: performance.now() };
    return result;
  };
  cameraStopCapture = (device: number) => {
    // Stopping an idle microscope is allowed and leaves no entry, so `calls` shows just the stops
    // that ended a capture.
    if (this.running) this.calls.push(`stop ${device}`);
    this.running = null;
    this.slots = undefined;
    return 0;
  };
  cameraFrameInfo = () => {
    const { format, nativeOutput } = this.running!;
    // The Linux backend reports the camera's own format even without native output. The others
    // report "bgra" for converted frames.
    const pixelFormat = nativeOutput || this.backend === "linux-v4l2" ? format.type.toLowerCase() : "bgra";
    const { width, height } = format;
    return {
      width,
      height,
      pixelFormat: (pixelFormat === "mjpg" ? "mjpeg" : pixelFormat) as "mjpeg",
      bytesPerRow: width * 2,
      dataSize: width * height * 2,
      planeOffsets: [0],
      planeStrides: [width * 2],
    };
  };

  cameraPreviewStart = (...call: [number, number, number, number, Uint8Array[]?]) => {
    this.previewStarts.push(call);
    // The fifth argument holds the buffers for direct delivery. Without it `slots` is undefined,
    // and the preview counts as not direct.
    this.slots = call[4];
    return 0;
  };
  cameraPreviewIsDirect = () => this.slots !== undefined;
  /**
   * Has no value until a test assigns one.
   */
  cameraPreviewNext: CaptureLayer["cameraPreviewNext"];
  cameraPreviewStop = () => 0;
  cameraPreviewReleaseDirectSlot = (_i: number, slot: number, sequence: number) => {
    this.releasedSlots.push(`${slot}:${sequence}`);
    return 0;
  };
  cameraPreviewReleaseAllDirectSlots = () => {
    this.releasedSlots.push("all");
    return 0;
  };

  /**
   * Answers with the newest frame, so a slow reader skips the ones between. A reader that already
   * has the newest gets `RESULT_NO`. Each answer passes through `read`, where a test can replace
   * it.
   */
  cameraPreviewGetLatest = (_device: number, afterSequence: number, destination?: Uint8Array): FrameRead => {
    if (!this.running) return this.read({ result: -19 });
    const { format, startedAt } = this.running;
    // After `silentSince` the elapsed time stops growing, so the sequence stands still and readers
    // get no new frames.
    const elapsed = Math.min(performance.now(), this.silentSince) - startedAt;
    // At 30 frames per second, 100 ms after the start gives sequence 3. In the first 33 ms it is
    // 0, which is not new to a reader that starts from 0.
    const sequence = Math.max(0, Math.floor((elapsed * format.frameRate) / 1000));
    const counters = { producedFrames: sequence, droppedFrames: 0 };
    if (sequence <= afterSequence) return this.read({ result: this.RESULT_NO, ...counters });
    // Frames take the three slots in turn: sequence 7 goes to slot 1.
    const slot = sequence % 3;
    // The caller's buffer comes first, then the slot, then a new array. Eight bytes are enough to
    // recognise a frame.
    const data = (destination ?? this.slots?.[slot] ?? new Uint8Array(8)).subarray(0, 8);
    // Each byte holds the sequence modulo 256, so frame 258 is filled with 2.
    data.fill(sequence);
    return this.read({
      result: 0,
      ...counters,
      data,
      width: format.width,
      height: format.height,
      bytesPerRow: format.width * 2,
      pixelFormat: "yuy2",
      sequence,
      timestampMs: 1_000_000 + sequence,
      ...(this.slots ? { directSlot: slot } : {}),
    });
  };
}

/** The main process's end of a preview port; a real one copies the bytes before `post` returns. */
export class FakePort extends EventEmitter<PortEvents> {
  posted: PortMessage[] = [];
  closed = false;
  /** False for a page that has stopped answering. */
  acknowledges = true;
  post(message: PortMessage): void {
    // Without the copy, a later frame written to the same slot would change the messages already
    // recorded.
    this.posted.push({ ...message, data: message.data?.slice() });
    // Acknowledges later, as a real page would, so the sender has returned from `post` before the
    // answer comes.
    if (this.acknowledges) setTimeout(() => this.acknowledge(), 1);
  }
  close(): void {
    this.closed = true;
    this.emit("close");
  }
  acknowledge(): void {
    // Names the message posted last at this moment, which may be newer than the one that set the
    // timer.
    this.emit("message", { type: "ack", sequence: this.posted.at(-1)?.sequence });
  }
}

/**
 * A union with one tuple for each channel, so checking the channel also narrows the payload's
 * type.
 */
export type SentEvent = {
  [Channel in EventChannel]: [channel: Channel, payload: Events[Channel]];
}[EventChannel];

/** A camera service on a microscope, with the events that its page would have received. */
export function openCameraService(
  microscope: Microscope | CaptureLayer,
  options: Partial<CameraServiceOptions> = {},
) {
  const sent: SentEvent[] = [];
  // The service's window is reduced to this `send`, which records the channel and payload in the
  // order of sending.
  const contents = { send: (...event: unknown[]) => void sent.push(event as unknown as SentEvent) };
  const library = { ok: false, path: "", reason: "" };
  // The microscope must be able to name its backend, because the diagnostics below depend on it.
  const cameraBackend = microscope.cameraBackend!();
  const service = new CameraService({
    app: {
      version: "1.2.3",
      installed: true,
      folders: { resources: "no-resources" },
    } as CameraServiceOptions["app"],
    mainWindow: { closed: false, contents } as unknown as ShellWindow,
    nativeStack: {
      addon: microscope as unknown as CaptureLayer,
      diagnostics: {
        cameraBackend,
        cameraBackendPath: "",
        cameraPath: "",
        cameraInitResult: 0,
        turboJpeg: { ...library, ok: cameraBackend !== "linux-v4l2" },
        dinoLiteInitResult: null,
        gscopeInitResult: null,
        capillaroscopeInitResult: null,
        dinoLite: library,
        dinoLiteDnxPath: "",
        gscope: library,
        capillaroscope: library,
      },
    },
    ...options,
  });
  // Reads `sent` at the time of the call, so a test can ask again after further events.
  const payloads = <Channel extends EventChannel>(channel: Channel) =>
    sent.filter(([name]) => name === channel).map(([, payload]) => payload as Events[Channel]);
  return {
    service,
    sent,
    contents,
    payloads,
    /** Such as "connecting 1". */
    statuses: () =>
      payloads("camera:status").map(({ state, sessionId }: CameraStatusEvent) => `${state} ${sessionId}`),
  };
}
