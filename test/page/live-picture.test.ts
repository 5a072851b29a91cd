import sharp from "sharp";
import { afterAll, describe, expect, it } from "vitest";
import type {
  CameraRendererDiagnostic,
  CameraState,
  PreviewFrameMessage,
  PreviewPixelFormat,
} from "../../src/shared/contract/index.ts";
import { bootstrap, camera, closeBrowser, openPage } from "./open-page.ts";

afterAll(closeBrowser);

type Color = readonly [number, number, number];
interface Colors {
  red: Color;
  white: Color;
  black: Color;
}

// The test colours as limited-range YUV, full-range YUV and RGB.
const LIMITED: Colors = { red: [81, 90, 240], white: [235, 128, 128], black: [16, 128, 128] };
const FULL: Colors = { red: [76, 85, 255], white: [255, 128, 128], black: [0, 128, 128] };
const RGB: Colors = { red: [255, 0, 0], white: [255, 255, 255], black: [0, 0, 0] };

/** A frame with row padding: red in the upper half, alternating black and white columns below. */
function stripes(pixelFormat: PreviewPixelFormat, width: number, height: number): PreviewFrameMessage {
  const isPlanar = pixelFormat === "nv12" || pixelFormat === "i420";
  const pixelBytes = isPlanar ? 1 : pixelFormat === "yuy2" || pixelFormat === "uyvy" ? 2 : 4;
  const stride = width * pixelBytes + 12;
  const colors = pixelFormat === "i420" ? FULL : pixelFormat.endsWith("a") ? RGB : LIMITED;
  const data = new Uint8Array(stride * height * (isPlanar ? 2 : 1));
  const chroma = stride * height;
  const chromaV = chroma + (stride * height) / 2;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const [a, b, c] = y < height / 2 ? colors.red : x % 2 ? colors.white : colors.black;
      const at = y * stride + x * pixelBytes;
      const half = (y >> 1) * stride;
      if (pixelFormat === "rgba") data.set([a, b, c, 255], at);
      if (pixelFormat === "bgra") data.set([c, b, a, 255], at);
      if (pixelFormat === "yuy2") data.set([a, x % 2 ? c : b], at);
      if (pixelFormat === "uyvy") data.set([x % 2 ? c : b, a], at);
      if (isPlanar) data[at] = a;
      if (pixelFormat === "nv12") data.set([b, c], chroma + half + (x & ~1));
      if (pixelFormat === "i420") {
        data[chroma + half + (x >> 1)] = b;
        data[chromaV + half + (x >> 1)] = c;
      }
    }
  }
  const places = { planeOffsets: [0, chroma, chromaV], planeStrides: [stride, stride, stride] };
  return { ...frame, width, height, bytesPerRow: stride, pixelFormat, data, ...(isPlanar && places) };
}

const frame: PreviewFrameMessage = {
  cameraKey: camera.key,
  sessionId: 1,
  width: 2,
  height: 2,
  bytesPerRow: 8,
  pixelFormat: "rgba",
  timestampMs: 0,
  queueDroppedFrames: 0,
  dataLength: 16,
  data: new Uint8Array(16).fill(255),
};

// Presents the software renderer as a hardware GPU, and keeps the drawing buffer readable.
const WITH_GPU = `
  for (const { prototype } of [WebGLRenderingContext, WebGL2RenderingContext]) {
    const { getParameter } = prototype;
    prototype.getParameter = function (name) {
      return name === 0x9246 ? "A real GPU" : getParameter.call(this, name);
    };
  }
  const { getContext } = HTMLCanvasElement.prototype;
  HTMLCanvasElement.prototype.getContext = function (kind, attributes) {
    return getContext.call(this, kind, { ...attributes, preserveDrawingBuffer: true });
  };`;

async function openLive(prepare = "") {
  const selectCamera = () => ({ camera, format: camera.formats[0], startResult: 0, sessionId: 1 });
  const opened = await openPage({
    answers: { bootstrap: { ...bootstrap, cameras: [camera] }, selectCamera },
  });
  // The page has already probed for WebGL.
  await opened.page.evaluate(`{${prepare}} setPreviewRendererOverrideForTest("auto")`);
  opened.calls.length = 0;
  await opened.emit("onCameraStatus", { cameraKey: camera.key, sessionId: 1, state: "connecting" });
  const reports = async () => {
    await opened.settled();
    return opened.calls
      .filter(({ member }) => member === "reportCameraRendererDiagnostic")
      .map(({ payload }) => payload as CameraRendererDiagnostic);
  };
  const codes = async () =>
    (await reports()).map(({ code, details }) => [code, details?.backend].filter(Boolean).join(" "));
  const colorsAt = (...points: [number, number][]) =>
    opened.page.evaluate<number[][]>(`{
      const live = document.getElementById("previewCanvas");
      const copy = new OffscreenCanvas(live.width, live.height).getContext("2d");
      copy.drawImage(live, 0, 0);
      ${JSON.stringify(points)}.map(([x, y]) => [...copy.getImageData(x, y, 1, 1).data.slice(0, 3)]);
    }`);
  const show = (message: Partial<PreviewFrameMessage> = {}) =>
    opened.emit("onFrame", { ...frame, ...message });
  return { ...opened, reports, codes, colorsAt, show };
}

const RENDERERS = [
  ["webgl2", WITH_GPU, ""],
  ["webgl1", WITH_GPU, `setPreviewRendererOverrideForTest("webgl1")`],
  ["2d", "", ""],
] as const;

describe.each(RENDERERS)("drawn with %s", (backend, prepare, override) => {
  it("every pixel format is drawn with the right colours and pixel positions", async () => {
    const { page, emit, colorsAt, codes } = await openLive(prepare);
    await page.evaluate(override);
    for (const format of ["rgba", "bgra", "nv12", "yuy2", "uyvy", "i420"] as const) {
      for (const [width, height, green] of [
        [1278, 4, 0],
        [1280, 4, format === "nv12" || format === "yuy2" || format === "uyvy" ? 24 : 0],
      ] as const) {
        await emit("onFrame", stripes(format, width, height));
        const expected = [[255, green, 0], [255, green, 0], RGB.black, RGB.white].flat();
        const largestError = async () => {
          const [right, bottom] = [width - 1, height - 1];
          const shown = await colorsAt([0, 0], [right, 0], [right - 1, bottom], [right, bottom]);
          return Math.max(...shown.flat().map((value, index) => Math.abs(value - expected[index]!)));
        };
        // Polled, as the browser converts some formats in the background.
        await expect.poll(largestError, { message: `${format} ${width}x${height}` }).toBeLessThanOrEqual(2);
      }
    }
    expect(new Set(await codes())).toEqual(
      new Set([`preview-render-backend ${backend}`, ...(backend === "2d" ? ["webgl-unavailable"] : [])]),
    );
  });
});

describe("a GPU that fails", () => {
  it("for lack of precision falls back to CPU conversion for YUY2 and UYVY only", async () => {
    const lowPrecision = `WebGLRenderingContext.prototype.getShaderPrecisionFormat = () => ({ precision: 0 });`;
    const { page, emit, colorsAt, codes } = await openLive(WITH_GPU + lowPrecision);
    await page.evaluate(`setPreviewRendererOverrideForTest("webgl1")`);
    await emit("onFrame", stripes("yuy2", 64, 48));
    expect(await colorsAt([0, 0], [63, 47])).toEqual([RGB.red, RGB.white]);
    await emit("onFrame", stripes("nv12", 64, 48));
    expect(await codes()).toEqual([
      "webgl-yuy2-precision-fallback webgl1",
      "webgl-yuy2-precision-fallback webgl1",
      "format-shader-fallback webgl1",
      "preview-render-backend webgl-cpu",
      "preview-render-backend webgl1",
    ]);
  });

  it("during a draw falls back to 2D for the same frame, on a new canvas", async () => {
    const outOfMemory = `WebGL2RenderingContext.prototype.drawArrays = function () { this.enable(0); };`;
    const { emit, colorsAt, codes } = await openLive(WITH_GPU + outOfMemory);
    await emit("onFrame", stripes("nv12", 64, 48));
    await expect.poll(() => colorsAt([0, 0], [63, 47])).toEqual([[254, 0, 0], RGB.white]);
    expect(await codes()).toEqual(["webgl-render-failed webgl2", "preview-render-backend 2d"]);
  });

  it("by losing its context falls back to 2D", async () => {
    const { page, emit, show, colorsAt, codes } = await openLive(WITH_GPU);
    await emit("onFrame", stripes("nv12", 64, 48));
    await page.evaluate(`new Promise((resolve) => {
      const canvas = document.getElementById("previewCanvas");
      canvas.addEventListener("webglcontextlost", () => resolve());
      canvas.getContext("webgl2").getExtension("WEBGL_lose_context").loseContext();
    })`);
    await show();
    expect(await colorsAt([0, 0])).toEqual([RGB.white]);
    expect(await codes()).toEqual([
      "preview-render-backend webgl2",
      "webgl-context-lost",
      "webgl-initialization-failed webgl2",
      "preview-render-backend 2d",
    ]);
  });
});

describe("a frame that cannot be drawn", () => {
  it("is reported once, and repeated failures request BGRA output", async () => {
    const { show, reports } = await openLive();
    const broken = { width: 3, pixelFormat: "nv12" } as const;
    await show();
    await show(broken);
    await show();
    for (let times = 0; times < 4; times++) await show(broken);
    const failures = (await reports()).filter(({ code }) => code.startsWith("invalid"));
    const sizes = { width: 3, height: 2, bytesPerRow: 8, dataLength: 16, pixelFormat: "nv12" };
    const usual = {
      cameraKey: camera.key,
      sessionId: 1,
      message: "NV12 frame dimensions must be even",
      previewMode: "ipc-event",
    };
    expect(failures).toEqual([
      {
        ...usual,
        severity: "warning",
        code: "invalid-preview-frame",
        details: { ...sizes, consecutiveFailures: 1 },
        requestBgraFallback: false,
      },
      {
        ...usual,
        severity: "error",
        code: "invalid-preview-frame-persistent",
        details: { ...sizes, consecutiveFailures: 3 },
        requestBgraFallback: true,
      },
    ]);
  });
});

// The main process's end of a preview port, delivered as the bridge does it.
const OPEN_PORT = `
  const { port1, port2 } = new MessageChannel();
  window.pagePort = port2;
  window.acknowledged = [];
  port1.onmessage = ({ data }) => acknowledged.push(data.sequence);
  window.post = (message) => port1.postMessage(message);
  dispatchEvent(new MessageEvent("message", { data: "camera:preview-port", ports: [port2], source: window }));`;

describe("the preview port", () => {
  it("acknowledges every frame, draws those of the current session, and reconnects when closed", async () => {
    const { page, show, colorsAt, codes, calls } = await openLive();
    const gray = (level: number) => ({ data: new Uint8Array(16).fill(level) });
    const color = async () => (await colorsAt([0, 0]))[0]![0];
    const post = (sequence: number, message: object) =>
      page.evaluate((sent) => (globalThis as unknown as { post(message: unknown): void }).post(sent), {
        type: "frame",
        ...frame,
        sequence,
        ...message,
      });
    const acknowledged = () => page.evaluate("acknowledged");
    await page.evaluate(`document.getElementById("cameraStatus").textContent = "By ipc-event"`);
    await page.evaluate(`{${OPEN_PORT}}`);
    await post(1, { ...gray(10), type: "else" });
    await post(2, { data: undefined });
    await post(3, { ...gray(20), sessionId: 0 });
    await expect.poll(acknowledged).toEqual([3]);
    await show(gray(30));
    expect(await color()).toBe(30);
    await post(4, gray(40));
    await post(5, { ...gray(50), width: 0 });
    await expect.poll(acknowledged).toEqual([3, 4, 5]);
    await show(gray(60));
    expect(await color()).toBe(40);

    const requests = () => calls.filter(({ member }) => member === "requestPreviewPort").length;
    expect(requests()).toBe(0);
    await page.evaluate(`pagePort.dispatchEvent(new Event("close"))`);
    await show(gray(70));
    expect(await color()).toBe(70);
    await expect.poll(requests).toBe(1);
    expect(await codes()).toContain("preview-port-closed");
  });
});

describe("preview overlays", () => {
  const magnification = {
    cameraKey: camera.key,
    sessionId: 1,
    magnification: 200,
    wholeWidthMillimeters: 2,
    automatic: true,
    warning: null,
  };

  it("a late frame of the previous session does not hide the placeholder", async () => {
    const { page, colorsAt } = await openLive();
    const late = stripes("nv12", 640, 480);
    // The frame is still being converted when the next session starts.
    await page.evaluate(
      ([shown, status]) => {
        const { emitBridgeEvent } = globalThis as unknown as { emitBridgeEvent(...event: unknown[]): void };
        emitBridgeEvent("onFrame", shown);
        emitBridgeEvent("onCameraStatus", status);
      },
      [late, { cameraKey: camera.key, sessionId: 2, state: "connecting", message: "" }] as const,
    );
    await expect.poll(async () => (await colorsAt([0, 0]))[0]![0]).toBeGreaterThan(250);
    expect(await page.locator("#previewPlaceholder").innerText()).toContain("Connecting to camera...");

    const clip = { ...(await page.locator("#previewCanvas").boundingBox())!, width: 1, height: 1 };
    const saturation = async () => {
      const { channels } = await sharp(await page.screenshot({ clip })).stats();
      const [red, green] = channels.map(({ mean }) => mean);
      return red! - green!;
    };
    await expect.poll(saturation).toBeLessThan(10);
  });

  it("the scale bar is shown only while its camera is live", async () => {
    const { page, emit, show } = await openLive();
    const bar = page.locator("#previewPhysicalScaleCanvas");
    const status = (state: CameraState, sessionId: number) =>
      emit("onCameraStatus", { cameraKey: camera.key, sessionId, state, message: "" });
    await emit("onMagnification", magnification);
    expect(await bar.isVisible()).toBe(false);
    await show();
    expect(await bar.isVisible()).toBe(true);
    await emit("onMagnification", { ...magnification, mode: 0x0a });
    expect(await bar.isVisible()).toBe(false);
    await emit("onMagnification", magnification);
    expect(await bar.isVisible()).toBe(true);
    await status("stopped", 1);
    await show();
    expect(await page.locator("#previewPlaceholder").isVisible()).toBe(true);
    expect(await bar.isVisible()).toBe(false);
    await status("connecting", 3);
    await show({ sessionId: 3 });
    expect(await page.locator("#previewPlaceholder").isVisible()).toBe(false);
    expect(await bar.isVisible()).toBe(false);
    expect(await page.locator("#magnificationBadge").textContent()).toBe("Magnification: ?");
  });
});
