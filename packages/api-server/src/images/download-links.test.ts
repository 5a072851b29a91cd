/*
 * Checks that a link outlives two weeks: its token is signed at the real time, then verified with
 * the clock 14 days ahead, within the 30-day lifetime.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { DownloadLinks } from "./download-links.ts";

test("a link still opens its image when a capillaroscopy has stayed open over the holidays", async () => {
  const links = new DownloadLinks("http://127.0.0.1/image", "secret");
  const image = { submissionId: "visit", imageId: "photo" };
  const { searchParams } = new URL(await links.sign(image));
  vi.setSystemTime(Date.now() + 14 * 24 * 3_600_000);
  onTestFinished(() => void vi.useRealTimers());
  expect(await links.verify(searchParams.get("token")!)).toMatchObject(image);
});
