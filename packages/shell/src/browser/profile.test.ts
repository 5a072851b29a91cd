/*
 * Exercises profile preparation and a failing launch with real files, a listening socket and a
 * shell script that takes the place of the browser. Each test gets its own temporary root, which
 * holds a profile with only an empty `Default` folder and is deleted afterwards. The lock and
 * launch tests also put their own files in that root, beside the profile.
 */
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { BrowserHost } from "./host.ts";
import { prepareProfile } from "./profile.ts";

let root: string;
let profile: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "profile-"));
  profile = join(root, "browser");
  mkdirSync(join(profile, "Default"), { recursive: true });
});
afterEach(() => rmSync(root, { recursive: true }));

test("a stale profile lock is removed once the orphaned browser has exited", async () => {
  const lock = join(root, "org.chromium.Chromium.abc");
  mkdirSync(lock);
  symlinkSync("123", join(lock, "SingletonCookie"));
  // `prepareProfile` finds the lock folder only through this link, whose target is the socket path
  // it probes.
  symlinkSync(join(lock, "SingletonSocket"), join(profile, "SingletonSocket"));
  const dying = createServer().listen(join(lock, "SingletonSocket"));
  let ended = false;
  // The expectation runs the moment preparation resolves, so it fails if the wait ends while the
  // server still listens.
  const prepared = prepareProfile(profile).then(() => expect(ended).toBe(true));
  // Wait until the lock socket has been probed.
  await once(dying, "connection");
  ended = true;
  dying.close();
  await prepared;
  // The folder can only be removed once empty, so this also proves that the cookie and socket in
  // it are gone.
  expect(existsSync(lock)).toBe(false);
  expect(readdirSync(profile)).toEqual(["Default"]);
});

test("required preferences are merged into an existing profile", async () => {
  const file = join(profile, "Default", "Preferences");
  // `cookie_controls_mode` conflicts with a required value and must change from 1 to 0, while
  // `name` and `zoom` have no required counterpart and must survive.
  writeFileSync(file, JSON.stringify({ profile: { name: "Own", cookie_controls_mode: 1 }, zoom: [1] }));
  await prepareProfile(profile);
  const { profile: settings, zoom } = JSON.parse(readFileSync(file, "utf8"));
  expect(settings).toMatchObject({
    name: "Own",
    cookie_controls_mode: 0,
    default_content_setting_values: { geolocation: 2 },
  });
  expect(zoom).toEqual([1]);
});

test("a failed browser launch reports its cause and is not retried forever", async () => {
  const executable = join(root, "chromium");
  // The first line is skipped as a D-Bus error, the second supplies the cause up to "Install it.",
  // and the third comes too late to replace it.
  const complaints = [
    "[1:1:0101/1:ERROR:dbus/bus.cc:1] Failed to connect",
    "[1:1:0101/1:FATAL:a/zygote.cc:1] No usable sandbox! Install it. Or else.",
    "[1:1:0101/1:ERROR:a/zygote.cc:2] write: Broken pipe",
  ];
  const script = `#!/bin/sh\necho start >> ${root}/starts\necho "${complaints.join("\n")}" >&2\nexit 1\n`;
  writeFileSync(executable, script, { mode: 0o755 });
  const host = new BrowserHost(
    {
      executable,
      profile,
      headless: true,
      trustedHttpOrigins: [],
      proxyServer: "direct://",
      windowClass: "Test",
    },
    { started() {}, ended() {}, gpuGone() {}, pageCrashed() {} },
  );
  const opened = host.openPage({ width: 1, height: 1, placeholderUrl: "data:,", hidden: false });
  await expect(opened).rejects.toThrow(/No usable sandbox! Install it\.$/);
  // The script appends one line per launch, so this allows exactly one retry.
  expect(readFileSync(join(root, "starts"), "utf8")).toBe("start\nstart\n");
});
