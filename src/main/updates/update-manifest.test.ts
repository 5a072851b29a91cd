import { expect, test } from "vitest";
import { buildPendingUpdate, parseUpdateManifest } from "./update-manifest.ts";

const MANIFEST = `<?xml version="1.0"?>
<!-- How to add one: <release version="99.0.0"><notes lang="en">x</notes></release> -->
<updates>
  <release version="2.9.0"><notes lang="en"><![CDATA[ Faster & "finer" ]]></notes></release>
  <release version=" 2.10.0 " date="2026-08-10">
    <notes lang="EN">A &amp; B &lt;c&gt; &quot;d&quot; &amp;lt;</notes>
    <notes lang="es">Hola</notes>
    <notes lang="de" kind="x">nicht gelesen</notes>
  </release>
  <release version="3.0.0-beta"><notes lang="en">no</notes></release>
  <release version="2.6.2"><notes lang="it">Ciao</notes></release>
</updates>`;

test("lists every newer release, newest first, in the user's language or English", () => {
  const manifest = parseUpdateManifest(MANIFEST);
  expect(buildPendingUpdate("2.6.2", manifest, "es")).toEqual({
    currentVersion: "2.6.2",
    latestVersion: "2.10.0",
    releases: [
      { version: "2.10.0", notes: "Hola" },
      { version: "2.9.0", notes: ' Faster & "finer" ' },
    ],
  });
  expect(buildPendingUpdate("2.6.1", manifest, "de")?.releases.map(({ notes }) => notes)).toEqual([
    'A & B <c> "d" &lt;',
    ' Faster & "finer" ',
    "Ciao",
  ]);
});

test.each(["2.10.0", "9.0.0", "2.6.2-beta", "dev"])("version %s is offered nothing", (version) => {
  expect(buildPendingUpdate(version, parseUpdateManifest(MANIFEST), "en")).toBeNull();
});

test("an old manifest holds one version and no releases", () => {
  const manifest = parseUpdateManifest("<updates><version> 2.9.0 </version></updates>");
  expect(buildPendingUpdate("2.6.2", manifest, "en")).toEqual({
    currentVersion: "2.6.2",
    latestVersion: "2.9.0",
    releases: [],
  });
  expect(parseUpdateManifest("<updates><version>soon</version></updates>").latestVersion).toBeNull();
});
