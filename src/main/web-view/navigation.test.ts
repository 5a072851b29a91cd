import { expect, test, vi } from "vitest";
import {
  loadCloudWebviewPath,
  navigateCloudWebviewRoute,
  reportCloudWebviewNavigationComplete as report,
} from "./navigation.ts";
import { BASE, setUpWebView } from "./test-fixture.ts";

async function setUp() {
  const view = await setUpWebView();
  vi.useFakeTimers();
  const routeEvents = () =>
    view.contents.send.mock.calls
      .filter(([channel]) => channel === "cloud:navigate")
      .map(([, route]) => route);
  return { ...view, routeEvents };
}

test("only a successful report of the requested route verifies a request", async () => {
  const { guest, routeEvents } = await setUp();
  const verified = navigateCloudWebviewRoute(guest, `${BASE}_/1?tab=a#top`);
  expect(report(guest, { path: "https://other.example/_/1?tab=a" })).toBe(false);
  expect(report(guest, { path: "/_/2" })).toBe(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(routeEvents()).toHaveLength(1);
  report(guest, { path: "/_/1?tab=a", ok: false });
  await vi.advanceTimersByTimeAsync(0);
  expect(routeEvents()).toEqual(["/_/1?tab=a", "/_/1?tab=a"]);
  report(guest, { path: `${BASE}_/1/?tab=a` });
  expect(await verified).toBe(true);
});

test("a silent web application gets two route events, two loads and a last route event", async () => {
  const { guest, contents, routeEvents } = await setUp();
  const verified = navigateCloudWebviewRoute(guest, "_/1");
  await vi.advanceTimersByTimeAsync(15_999);
  expect([routeEvents().length, contents.loaded.length]).toEqual([2, 0]);
  await vi.advanceTimersByTimeAsync(16_001);
  expect(await verified).toBe(false);
  expect([routeEvents().length, contents.loaded]).toEqual([3, [`${BASE}_/1`, `${BASE}_/1`]]);
});

test("a failed load is repeated at once", async () => {
  const { guest, contents } = await setUp();
  contents.load.mockRejectedValueOnce(new Error("net::ERR_FAILED"));
  const verified = loadCloudWebviewPath(guest, "_/1");
  await vi.advanceTimersByTimeAsync(0);
  report(guest, { path: "/_/1" });
  expect(await verified).toBe(true);
});

test("a newer request, or the guest's end, stops an older one; a foreign path stops nothing", async () => {
  const { guest, contents, routeEvents } = await setUp();
  const first = loadCloudWebviewPath(guest, "_/1");
  const second = loadCloudWebviewPath(guest, "_/2");
  expect(await first).toBe(false);
  expect(await loadCloudWebviewPath(guest, "https://other.example/")).toBe(false);
  await vi.advanceTimersByTimeAsync(8000);
  contents.emit("destroyed");
  expect(await second).toBe(false);
  expect([contents.loaded, routeEvents()]).toEqual([[`${BASE}_/1`, `${BASE}_/2`, `${BASE}_/2`], []]);
});
