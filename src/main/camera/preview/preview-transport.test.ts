/*
 * Exercises frame delivery to a page through the whole camera service, with a fake port and a
 * simulated microscope. Most tests use a port that acknowledges only on request, then advance the
 * clock to see which frames are posted, held, dropped or sent as events. Direct slots and the
 * normalizing of frame fields are covered as well.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FakePort, MICROSCOPE, Microscope, MODES, openCameraService } from "../../../../test/microscope.ts";

// The frame loop runs on setTimeout, so frames arrive only while a test advances the clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
});

async function silentPage(microscope = new Microscope()) {
  const opened = openCameraService(microscope);
  await opened.service.selectCamera();
  const port = new FakePort();
  port.acknowledges = false;
  opened.service.attachIpcPreviewPort(port);
  const sequences = () => port.posted.map(({ sequence }) => sequence);
  return { ...opened, microscope, port, sequences, events: () => opened.payloads("camera:frame") };
}

test("one frame is in flight at a time, and any acknowledgement sends the held frame", async () => {
  const { port, sequences, events } = await silentPage();
  vi.advanceTimersByTime(120);
  expect(sequences()).toEqual([1]);
  // Only a message of type "ack" ends the wait; another type leaves frame 2 held.
  port.emit("message", { type: "hello" });
  expect(sequences()).toEqual([1]);
  port.emit("message", { type: "ack" });
  expect(sequences()).toEqual([1, 2]);
  expect(port.posted[1]).toMatchObject({
    type: "frame",
    pixelFormat: "yuy2",
    bytesPerRow: 3840,
    data: new Uint8Array(8).fill(2),
  });
  expect(events()).toEqual([]);
});

test("a page that pauses for 600 ms misses only old frames", async () => {
  const { port, sequences, events } = await silentPage();
  vi.advanceTimersByTime(640);
  port.acknowledge();
  vi.advanceTimersByTime(1);
  const [first, second] = sequences();
  expect(first).toBe(1);
  // A held frame is dropped once the wait passes 400 ms, so a recent one follows frame 1. The port
  // survives because 640 ms is below the 2400 ms limit.
  expect(second).toBeGreaterThanOrEqual(17);
  expect(port.closed).toBe(false);
  expect(events()).toEqual([]);
});

test("an unresponsive port is closed once, and frames continue as throttled events", async () => {
  const { service, port, sequences, events } = await silentPage();
  const closed = vi.fn();
  port.on("close", closed);
  vi.advanceTimersByTime(2600);
  expect(closed).toHaveBeenCalledTimes(1);
  expect(sequences()).toEqual([1]);
  expect(service.diagnostics().preview.previewTransport).toBe("ipc-event");
  const before = events().length;
  vi.advanceTimersByTime(1000);
  // With an interval of 33 ms and polls 8 ms apart, an event leaves roughly every 40 ms, about 25
  // a second.
  expect(events().length - before).toBeGreaterThan(10);
  expect(events().length - before).toBeLessThanOrEqual(30);

  const renewed = new FakePort();
  service.attachIpcPreviewPort(renewed);
  const sent = events().length;
  vi.advanceTimersByTime(200);
  expect(renewed.posted.length).toBeGreaterThan(4);
  expect(events()).toHaveLength(sent);
});

test("a frame that cannot be posted on the port is sent as an event", async () => {
  const { port, events } = await silentPage();
  port.post = () => {
    throw new Error("closed");
  };
  vi.advanceTimersByTime(40);
  // The failed post hands the same message to the event path, so frame 1 is not lost.
  expect(events().map(({ sequence }) => sequence)).toEqual([1]);
  expect(port.closed).toBe(true);
});

test("a direct slot is released exactly once, as soon as its frame is copied or dropped", async () => {
  const microscope = new Microscope("directshow", [{ ...MICROSCOPE, formats: [MODES.nv12] }]);
  const { port, service } = await silentPage(microscope);
  // Attaching the port has already released all slots, so the record is emptied first.
  microscope.releasedSlots = [];
  vi.advanceTimersByTime(120);
  // Entries read slot:sequence. Frame 1 was copied by posting; frame 2 is still held and keeps its
  // slot until the acknowledgement posts it.
  expect(microscope.releasedSlots).toEqual(["1:1"]);
  port.acknowledge();
  expect(microscope.releasedSlots).toEqual(["1:1", "2:2"]);
  vi.advanceTimersByTime(40);
  vi.advanceTimersByTime(400);
  const [slot, sequence] = microscope.releasedSlots[2]!.split(":").map(Number);
  expect(slot).toBe(sequence! % 3);
  expect(new Set(microscope.releasedSlots).size).toBe(microscope.releasedSlots.length);
  service.attachIpcPreviewPort(null);
  expect(microscope.releasedSlots.at(-1)).toBe("all");
});

test("missing and invalid frame fields are normalized", () => {
  const { service } = openCameraService(new Microscope());
  const frame = { result: 0, data: new Uint8Array(4), width: 1, height: 1, bytesPerRow: 4 };
  // Offsets that are fractional or negative become -1, and a drop count of -3.5 is raised to 0.
  const odd = { ...frame, pixelFormat: "rgb" as never, planeOffsets: [0, 1.5, -2], droppedFrames: -3.5 };
  const message = service.core.transport.buildIpcPreviewPayload(odd, 5);
  expect(message).toMatchObject({
    pixelFormat: "rgba",
    planeOffsets: [0, -1, -1],
    droppedFrames: 0,
    dataLength: 4,
  });
  // A sequence is copied only if finite, and the type is added only when posting on the port.
  expect(message).not.toHaveProperty("sequence");
  expect(message).not.toHaveProperty("type");
});
