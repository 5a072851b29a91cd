import { expect, test } from "vitest";
import { redactIpcPayload } from "./redaction.ts";

test.each<[string, unknown, unknown]>([
  [
    "proxy:save",
    { mode: "manual", url: "http://eva:secret@proxy:8080/", username: "eva", password: "" },
    { mode: "manual", url: "http://proxy:8080/", username: "<redacted>", password: "" },
  ],
  ["proxy:diagnostics", { url: "https://a.example:444/b?token=c#d" }, { url: "https://a.example:444/b" }],
  ["proxy:diagnostics", undefined, { url: "<invalid>" }],
  [
    "auth:login",
    { email: "a@b", password: "c", more: "d" },
    { name: "", email: "<redacted>", password: "<redacted>" },
  ],
  [
    "cloud:create-patient",
    { number: 7, name: "Eva", notes: ["scleroderma", ""], consent: true },
    { number: 7, name: "<redacted>", notes: ["<redacted>", ""], consent: true },
  ],
  ["ui:load-capillaroscopy-with-camera", { submissionId: "s1" }, { submissionId: "<redacted>" }],
  ["camera:select", { key: "usb-1" }, { key: "usb-1" }],
])("%s is reported without secrets or names", (channel, payload, reported) => {
  expect(redactIpcPayload(channel, payload)).toEqual(reported);
});
