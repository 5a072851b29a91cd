// Runs the program against the test cloud, for trying it by hand. All data is removed when the program ends.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { startRendererService } from "../../packages/api-server/test/renderer-service.ts";
import { findBrowser } from "../../packages/shell/src/browser/find.ts";
import { MAIN } from "../program.ts";
import { startComputer } from "./computer.ts";
import { CLOUD_CONFIG, startTestCloud, USERS } from "./index.ts";

const quote = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;

/** The developer's own browser neither reaches the test cloud nor trusts its CA, so the sign-in gets another one. */
function xdgOpenScript(home: string, proxyUrl: string): string {
  const browser = [
    findBrowser("Vistrel"),
    `--user-data-dir=${join(home, "system-browser")}`,
    `--proxy-server=${proxyUrl}`,
    "--no-first-run",
    "--password-store=basic",
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];
  return `#!/bin/sh
case "$1" in
  orbelle:*) exec ${quote(process.execPath)} ${quote(MAIN)} "$1" ;;
  https:*) exec ${browser.map(quote).join(" ")} "$1" ;;
  *) HOME=${quote(homedir())} PATH=${quote(process.env.PATH ?? "")} exec xdg-open "$1" ;;
esac
`;
}

// Ctrl+C also reaches the program, whose exit starts the clean-up below.
process.on("SIGINT", () => {});

const renderer = await startRendererService();
const cloud = await startTestCloud({ docxRendererUrl: renderer.url });
const computer = await startComputer(cloud.gateway);
try {
  const { home } = computer;
  const clinic = await cloud.api.seedOrganization({
    name: "Test clinic",
    members: { eva: ["ADMIN"], max: [] },
  });
  await cloud.api.seedPatients(clinic, ["P-1001", "P-1002", "P-1003"]);
  await mkdir(join(home, ".vistrel"));
  await writeFile(join(home, ".vistrel/config.json"), JSON.stringify(CLOUD_CONFIG));
  await writeFile(join(home, "bin/xdg-open"), xdgOpenScript(home, cloud.gateway.url));

  // Without the XDG folders, so that the program cannot find the developer's own settings.
  const inherited = Object.entries(process.env).filter(([name]) => !/^XDG_\w+_HOME$/.test(name));
  const env = {
    XAUTHORITY: join(homedir(), ".Xauthority"),
    ...Object.fromEntries(inherited),
    ...computer.env,
  };
  const names = Object.values(USERS).map(({ name }) => name);
  console.log(`The test cloud is running. Sign in as ${names.join(" or ")}. Temporary home folder: ${home}`);
  const program = spawn(process.execPath, [MAIN], { cwd: home, env, stdio: "inherit" });
  process.on("SIGTERM", () => program.kill());
  await once(program, "exit");
} finally {
  await computer.stop();
  await cloud.stop();
  await renderer.stop();
}
