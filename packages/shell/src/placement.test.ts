import { expect, onTestFinished, test } from "vitest";
import type { ProtocolSession } from "./browser/connection.ts";
import { Placement } from "./placement.ts";

test("a window is known to be restored although the browser still called it minimized at the only hint", async () => {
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
