// A minimal application on the shell. Tests run it as a child process and read its stdout.
import { appendFileSync, readFileSync } from "node:fs";
import { createShell } from "./index.ts";

const say = (message: unknown) => process.stdout.write(`${JSON.stringify(message)}\n`);

const shell = createShell({
  name: "Vistrel",
  version: "1.0.0",
  applicationFolder: process.cwd(),
  origin: "orbelle://app",
  browserOrigin: "https://app.vistrel.localhost",
});
shell.on("second-instance", (commandLine) => say({ second: commandLine.slice(2) }));
shell.on("all-windows-closed", () => shell.quit());

const [, , mark] = process.argv;
if (mark?.startsWith("/")) {
  // Relaunch test: appends a line to the given file, and relaunches on the first run only.
  await shell.claimInstance();
  appendFileSync(mark, "started\n");
  if (readFileSync(mark, "utf8") === "started\n") shell.relaunch();
  shell.quit();
} else if (await shell.claimInstance()) {
  shell.network.serve("orbelle://app", () => new Response("<!doctype html>"));
  await shell.start();
  const window = shell.openWindow({ width: 400, height: 300 });
  // The load fails if the program is terminated meanwhile.
  window.load("orbelle://app/").then(
    () => say("open"),
    () => {},
  );
} else {
  say("handed over");
  shell.quit();
}
