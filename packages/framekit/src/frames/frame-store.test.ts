import { expect, onTestFinished, test, vi } from "vitest";
import { FrameStore } from "./frame-store.ts";

function put(store: FrameStore, value: number) {
  store.claim().fill(value, 0, 6);
  store.publish({ width: 2, height: 2, pixelFormat: "nv12", timestampMs: value + 0.5 }, 6);
}

test("another thread's view reads what was written, with its description", () => {
  const store = FrameStore.allocate(3, 6);
  put(store, 7);
  const frame = new FrameStore(store.memory).read(1);
  expect(frame).toEqual({
    sequence: 1,
    width: 2,
    height: 2,
    pixelFormat: "nv12",
    timestampMs: 7.5,
    data: new Uint8Array(6).fill(7),
  });
});

test("a frame is readable until its memory is claimed again", () => {
  const store = FrameStore.allocate(3, 6);
  for (const value of [1, 2, 3]) put(store, value);
  expect(store.read(1)?.data[0]).toBe(1);
  store.claim();
  expect(store.read(1)).toBeUndefined();
  expect(store.read(2)?.data[0]).toBe(2);
  expect(store.read(4)).toBeUndefined();
});

test("a reader can wait for the next frame", async () => {
  const store = FrameStore.allocate(2, 6);
  const next = new FrameStore(store.memory).next(Number.POSITIVE_INFINITY);
  put(store, 1);
  await next;
});

test("a frame that is overwritten during the read is discarded", () => {
  const store = FrameStore.allocate(2, 6);
  put(store, 1);
  const torn = store.use(1, () => {
    put(store, 2);
    put(store, 3);
    return "torn";
  });
  expect(torn).toBeUndefined();
});

test("a destination that is too small is left alone", () => {
  const store = FrameStore.allocate(2, 6);
  put(store, 1);
  const small = new Uint8Array(5);
  expect(store.read(1, small)).toBeUndefined();
  expect(small).toEqual(new Uint8Array(5));
});

test("a frame from before system sleep is stale, although the monotonic clock stood still", () => {
  const store = FrameStore.allocate(2, 6);
  put(store, 1);
  expect(store.ageMs).toBeLessThan(1000);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(store.ageMs).toBeGreaterThan(3_000_000);
});
