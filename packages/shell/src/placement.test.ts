import { expect, onTestFinished, test } from "vitest";
import type { ProtocolSession } from "./browser/connection.ts";
import { Placement } from "./placement.ts";

test("a restore is detected even if the browser still reported the window as minimized", async () => {
  let windowState = "normal";
  const session = { send: async () => ({ windowId: 1, bounds: { width: 800, height: 600, windowState } }) };
  const events: string[] = [];
  const placement = new Placement({ width: 800, height: 600 }, (event) => events.push(event));
  onTestFinished(() => placement.end());
  await placement.begin(session as unknown as ProtocolSession, [0, 0, 1920, 1080]);
  windowState = "minimized";
  await placement.refresh();
  await placement.refresh();
  expect(events).toEqual(["minimize"]);
  windowState = "normal";
  await expect.poll(() => events).toEqual(["minimize", "restore"]);
});

test("a window fits a screen that is smaller than its minimum size, title bar included", async () => {
  const bounds = { top: 0, width: 1, height: 1 };
  const send = async (_method: string, changes?: { bounds: object }) => ({
    windowId: 1,
    bounds: Object.assign(bounds, changes?.bounds),
  });
  const placement = new Placement({ width: 1520, height: 980, minWidth: 1180, minHeight: 760 }, () => {});
  await placement.begin({ send } as unknown as ProtocolSession, [0, 0, 1366, 728]);
  await placement.refresh();
  expect(bounds).toMatchObject({ top: 32, width: 1302, height: 664 });
});
