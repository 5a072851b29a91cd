/*
 * Receives preview frames over a MessagePort, with bridged events as the fallback until the port
 * delivers. A request leads to a window message that carries the port; its frames are then checked
 * against the selected camera and session, drawn, counted and acknowledged. The state holds the
 * current port, whether a request is pending and whether the port has delivered, and these flags
 * decide which route may draw. A port that goes away by itself is requested again after a short
 * delay, while a deliberate close stays closed.
 */
import { PREVIEW_PORT_CHANNEL } from "../../shared/contract/channels.ts";
import type { PreviewFrameAck, PreviewFrameMessage } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { activeUiMode, state } from "../core/state.ts";
import { setStreamingStatus } from "../core/status-line.ts";
import { reportCameraRendererDiagnostic } from "./diagnostics.ts";
import { drawFrame } from "./drawing.ts";
import { recordPreviewFrame } from "./statistics.ts";

const PREVIEW_PORT_RECONNECT_DELAY_MS = 250;

let previewPortReconnectTimer: ReturnType<typeof setTimeout> | undefined;

export function requestPreviewPortIfNeeded() {
  // The pending flag keeps repeated calls from asking twice before the port arrives.
  if (state.previewPort || state.previewPortRequestPending) return;
  state.previewPortRequestPending = true;
  try {
    OrbelleDesktopAPI.requestPreviewPort();
  } catch (error) {
    // Without this, a failed request would block all later ones.
    state.previewPortRequestPending = false;
    throw error;
  }
}

/**
 * Frames still on their way when the camera or session changes are dropped by this check.
 */
const isCurrent = (frame: PreviewFrameMessage) =>
  frame.cameraKey === state.selectedCameraKey && frame.sessionId === state.cameraSessionId;

async function showFrame(frame: PreviewFrameMessage) {
  if (await drawFrame(frame)) recordPreviewFrame(frame);
}

/** Called for the port's first frame. Updates the status texts that name the transport. */
function notePortDelivers() {
  // Set before the first drawing is awaited, so bridged events stop drawing from here on.
  state.previewPortHasFrames = true;
  state.lastStreamingStatus = state.lastStreamingStatus.replaceAll("ipc-event", "ipc-port");
  if (dom.cameraStatus.textContent?.includes("ipc-event")) setStreamingStatus(state.lastStreamingStatus);
}

async function handlePortFrame(port: MessagePort, frame: PreviewFrameMessage | undefined) {
  // Anything that is not a frame with data is left without an acknowledgement.
  if (frame?.type !== "frame" || !frame.data) return;
  try {
    // Returning from inside the try still runs the finally block, so a stale frame is acknowledged
    // too.
    if (!isCurrent(frame)) return;
    if (!state.previewPortHasFrames) notePortDelivers();
    await showFrame(frame);
  } finally {
    // The next frame is sent only after this one is acknowledged, drawn or not.
    const ack: PreviewFrameAck = { type: "ack", sequence: Number(frame.sequence) };
    port.postMessage(ack);
  }
}

function notePreviewPortClosed() {
  const message = "Preview MessagePort closed; using bridged frame events until reconnected";
  reportCameraRendererDiagnostic("warning", "preview-port-closed", message);
}

function schedulePreviewPortReconnect() {
  // One timer serves all requests to reconnect; its callback clears the variable so that a later
  // loss can schedule again.
  if (previewPortReconnectTimer) return;
  previewPortReconnectTimer = setTimeout(() => {
    previewPortReconnectTimer = undefined;
    // Checked again when the timer fires, because the mode may have changed or a port arrived in
    // the meantime.
    if (!state.previewPort && activeUiMode === "capture") requestPreviewPortIfNeeded();
  }, PREVIEW_PORT_RECONNECT_DELAY_MS);
}

function attachPreviewPort(port: MessagePort) {
  state.previewPortRequestPending = false;
  // The port may arrive after the user interface has left capture mode.
  if (activeUiMode !== "capture") {
    port.close();
    return;
  }
  // Must come before the new port is stored, or it would close that one. It also cancels a
  // reconnect that is still waiting.
  closePreviewPort();
  state.previewPort = port;
  const gone = () => {
    // A late event of an older port must not tear down a newer one.
    if (state.previewPort !== port) return;
    state.previewPort = null;
    state.previewPortHasFrames = false;
    notePreviewPortClosed();
    schedulePreviewPortReconnect();
  };
  port.addEventListener("message", (event) => {
    if (state.previewPort === port) void handlePortFrame(port, event.data);
  });
  port.addEventListener("close", gone);
  port.addEventListener("messageerror", gone);
  // Listeners added with addEventListener do not start a port, unlike setting onmessage; messages
  // stay queued until this call.
  port.start();
}

/** Closes the port deliberately, without a diagnostic and without reconnecting. */
export function closePreviewPort() {
  state.previewPortRequestPending = false;
  clearTimeout(previewPortReconnectTimer);
  previewPortReconnectTimer = undefined;
  const port = state.previewPort;
  // Cleared before closing, so that a close event finds another port or none in the state and does
  // nothing.
  state.previewPort = null;
  state.previewPortHasFrames = false;
  port?.close();
}

export function handlePreviewPortMessage(event: MessageEvent) {
  // Accepts only messages this window posted to itself, and takes the first transferred port.
  if (event.source === window && event.data === PREVIEW_PORT_CHANNEL && event.ports[0])
    attachPreviewPort(event.ports[0]);
}

/** Frames arrive as events while no port delivers. */
export function handlePreviewFrameEvent(frame: PreviewFrameMessage) {
  // Once the port delivers, events are ignored, so a frame sent both ways is not drawn and counted
  // twice. This route sends no acknowledgement.
  if (isCurrent(frame) && !state.previewPortHasFrames && frame.data) void showFrame(frame);
}
