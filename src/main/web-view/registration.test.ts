import { expect, test } from "vitest";
import { setUpWebView } from "./test-fixture.ts";

test("the page learns the address to configure when the server redirects the web application to https", async () => {
  const webApplicationURL = "http://app.clinic.example/web/";
  const { guest, contents, sendToPage } = await setUpWebView({ webApplicationURL });
  const failures = () =>
    sendToPage.mock.calls.flatMap(([, event]) => (event.type === "failed" ? [event.failure.url] : []));
  contents.load.mockImplementation(() => contents.show("https://app.clinic.example/web/list"));
  await guest.load(new URL(webApplicationURL));
  expect(failures()).toEqual(["https://app.clinic.example/web/"]);
  // The user has followed a link.
  await contents.show("https://app.clinic.example/help");
  expect(failures()).toHaveLength(1);
});
