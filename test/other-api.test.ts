// Local mode with an API server and a web application that have none of this program's additions.
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { createFirstAdmin, startCapillaroscopy, startLocalProgram } from "./local-program.ts";
import { SMALL_MICROSCOPE, selectPosition, unwrap } from "./steps.ts";

const server = fileURLToPath(new URL("other-api", import.meta.url));

test("another API server stores photos, and they return with a restore", async () => {
  const home = mkdtempSync(join(tmpdir(), "vistrel-other-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }));
  const storage = join(home, "storage");
  const template = join(home, "template.json");
  writeFileSync(template, JSON.stringify({ objectStorageConfig: {} }));
  const program = await startLocalProgram({
    home,
    env: SMALL_MICROSCOPE,
    settings: { captureReviewSeconds: 0, autoAdvancePhotos: false },
    config: {
      localStorageDataDir: storage,
      localApiRuntime: "jlink",
      localApiExecutablePath: process.execPath,
      localApiArgs: [join(server, "server.mjs")],
      localApiConfigPath: template,
      localWebAppDir: server,
    },
  });
  onTestFinished(program.stop);
  const { page } = program;
  const savedPhotos = page.locator(".capture-card.uploaded");

  await createFirstAdmin(page);
  await startCapillaroscopy(page, "Monday");
  await selectPosition(page, "R4", "C");
  await page.keyboard.press("F4");
  await savedPhotos.waitFor();
  const archive = join(home, "backup.tar.gz");
  program.answer({ paths: [archive] });
  const backup = await page.evaluate(() => OrbelleDesktopAPI.backupLocalDatabase());
  expect(unwrap(backup)).toMatchObject({ message: "backup-completed", missingPhotos: 0 });
  await page.keyboard.press("F4");
  await savedPhotos.nth(1).waitFor();
  const [, submissionId] = /submissionId":"([\w-]+)"/.exec(program.log())!;
  await page.click("#discardCaptureButton");

  program.answer({ paths: [archive] });
  program.answer({ button: 0 });
  const restore = await page.evaluate(() => OrbelleDesktopAPI.restoreLocalDatabase());
  expect(unwrap(restore)).toMatchObject({ message: "restore-completed" });
  expect(readdirSync(join(storage, "files/photos"))).toHaveLength(1);

  // The capture screen loads the stored photo from the server.
  await page.evaluate(
    (id) => OrbelleDesktopAPI.loadCapillaroscopyWithCamera({ submissionId: id }),
    submissionId!,
  );
  await selectPosition(page, "R4", "C");
  const photo = page.locator(".capture-card img");
  await expect.poll(() => photo.evaluate((image) => Reflect.get(image, "naturalWidth"))).toBe(640);
});
