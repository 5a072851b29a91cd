/*
 * Builds the parts that work on one open camera and returns them as a single object. One state
 * object for that camera is created here and passed to the event sender, the producer, the
 * transport, the first-frame deadline and the image controls, so that all of them answer for the
 * same selection and session. The window goes to the event sender alone; the transport and the
 * deadline receive that sender instead.
 */
import type { CaptureLayer } from "@quillon/framekit";
import type { ShellWindow } from "@vistrel/shell";
import { CameraEvents } from "./camera-events.ts";
import { ImageControls } from "./controls/image-controls.ts";
import { CameraBackend } from "./native/camera-backend.ts";
import type { NativeStack } from "./native/native-loader.ts";
import { OpenCamera } from "./open-camera.ts";
import { FirstFrameDeadline } from "./preview/first-frame-deadline.ts";
import { PreviewProducer } from "./preview/preview-producer.ts";
import { PreviewTransport } from "./preview/preview-transport.ts";
import { ProducerProgress } from "./preview/producer-progress.ts";

/** The open camera and its preview. These parts call no feature, so they are built first and features may use them. */
export interface CameraCore {
  readonly native: CaptureLayer;
  readonly backend: CameraBackend;
  readonly open: OpenCamera;
  readonly events: CameraEvents;
  readonly producer: PreviewProducer;
  readonly progress: ProducerProgress;
  readonly transport: PreviewTransport;
  readonly firstFrame: FirstFrameDeadline;
  readonly imageControls: ImageControls;
}

export function createCameraCore(
  { addon: native, diagnostics }: Pick<NativeStack, "addon" | "diagnostics">,
  mainWindow: ShellWindow | null,
): CameraCore {
  const backend = new CameraBackend(diagnostics);
  // Must stay the only instance here: a part given another one would not see the selection and
  // session that the rest work with.
  const open = new OpenCamera();
  const events = new CameraEvents({ mainWindow, open });
  const producer = new PreviewProducer({ native, backend, open });
  return {
    native,
    backend,
    open,
    events,
    producer,
    progress: new ProducerProgress(),
    transport: new PreviewTransport({ native, open, events, producer }),
    firstFrame: new FirstFrameDeadline({ open, events }),
    imageControls: new ImageControls({ native, open }),
  };
}
