/*
 * Drives the whole service against a fake microscope and a fake port, from listing to disposal.
 * Fake timers hold the preview still until a test advances them, which makes the number of posted
 * frames exact.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FakePort, Microscope, openCameraService } from "../../../test/microscope.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a stop and a new selection are two sessions apart, and the page's port outlives both", async () => {
  const microscope = new Microscope();
  const { service, statuses } = openCameraService(microscope);
  const port = new FakePort();
  service.attachIpcPreviewPort(port);
  const [camera] = await service.listCameras();

  const { sessionId } = await service.selectCamera({ key: camera!.key });
  vi.advanceTimersByTime(50);
  expect(port.posted).toHaveLength(1);
  service.stopCamera();
  expect(microscope.running).toBeNull();
  await service.selectCamera({ key: camera!.key });
  vi.advanceTimersByTime(50);

  expect(sessionId).toBe(1);
  // The stop reports session 1 and then raises the id to 2; the next selection raises it to 3, so
  // no status carries 2.
  expect(statuses()).toEqual(["connecting 1", "ready 1", "stopped 1", "connecting 3", "ready 3"]);
  expect(port.posted.map((message) => message.sessionId)).toEqual([1, 3]);
  await service.dispose();
  expect(port.closed).toBe(true);
  expect(vi.getTimerCount()).toBe(0);
});
