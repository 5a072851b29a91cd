/*
 * Drives the local program on a small disk of its own and fills that disk before each operation
 * under test. A good backup and one examination are made while there is still space; then photo,
 * backup, restore and start have to report the full disk in turn. Space is freed twice, once to
 * retry the photo and once to start again, and the photo count at the end shows whether the
 * records came through.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { apiUrlOf, createFirstAdmin, startCapillaroscopy, startLocalProgram } from "./local-program.ts";
import { postgresPid, signInToApi } from "./local-stack.ts";
import { SMALL_MICROSCOPE, waitForLivePicture } from "./steps.ts";

const DISK_BYTES = 160 * 1024 * 1024;
const DISK_FULL = "The drive is full. Free some space and try again.";

test("on a full disk, a photo, a backup, a restore and a start each say so and change nothing", async ({
  skip,
}) => {
  const home = mkdtempSync(join(tmpdir(), "vistrel-full-"));
  // Clean-up runs in reverse order of registration: the programs stop, the disk is unmounted, and
  // only then is its folder removed. A mounted folder could not be deleted.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }));
  const disk = join(home, "disk");
  mkdirSync(disk);
  // Only the superuser of a Linux system may do this, and not in every container.
  skip(spawnSync("mount", ["-t", "tmpfs", "-o", `size=${DISK_BYTES}`, "tmpfs", disk]).status !== 0);
  onTestFinished(() => void execFileSync("umount", ["--lazy", disk]));
  const filler = join(disk, "filler");
  const storage = join(disk, "storage");
  // appendFileSync writes until nothing more fits and then throws, so the expected error also
  // proves that the disk is full now.
  const fillDisk = () => expect(() => appendFileSync(filler, Buffer.alloc(DISK_BYTES))).toThrow("ENOSPC");
  // Every start uses the same home and storage, so a later one finds the records of the earlier.
  // Some programs are stopped by hand as well, so stop has to bear a second call.
  const start = async (pageUrl?: RegExp) => {
    const config = { localStorageDataDir: storage };
    const settings = { captureReviewSeconds: 0, autoAdvancePhotos: false };
    // Many German desktops set this variable. PostgreSQL would translate the messages that tell of a full disk.
    const env = { ...SMALL_MICROSCOPE, LANGUAGE: "de" };
    const started = await startLocalProgram({ home, config, settings, pageUrl, env });
    onTestFinished(started.stop);
    return started;
  };

  const program = await start();
  // Autovacuum can delete a cache file at any moment, which would free enough space for a photo.
  appendFileSync(join(storage, "db/postgresql.auto.conf"), "autovacuum = off\n");
  // SIGHUP makes PostgreSQL read its configuration again, without a restart.
  process.kill(postgresPid(storage), "SIGHUP");
  const { page } = program;
  const status = () => page.textContent("#localDatabaseStatus");
  await createFirstAdmin(page);
  await startCapillaroscopy(page, "Monday");
  const archive = join(disk, "backups/good.tar.gz");
  program.answer({ paths: [archive] });
  await page.evaluate(() => OrbelleDesktopAPI.backupLocalDatabase());
  // Kept in memory, to compare after the failed backup to the same path.
  const goodArchive = readFileSync(archive);

  await waitForLivePicture(page);
  fillDisk();
  await page.keyboard.press("F4");
  await page.locator(".capture-card.upload-failed", { hasText: "is full" }).waitFor();

  await page.click("#openSettingsButton");
  program.answer({ paths: [archive] });
  await page.click("#localDatabaseBackupButton");
  await expect.poll(status).toContain(DISK_FULL);
  // Neither a partial archive nor a temporary file may remain beside the good one.
  expect(readdirSync(join(disk, "backups"))).toEqual(["good.tar.gz"]);
  expect(readFileSync(archive).equals(goodArchive)).toBe(true);

  // The restore takes two answers, the archive and then the confirmation, both given before the
  // click.
  program.answer({ paths: [archive] });
  program.answer({ button: 0 });
  await page.click("#localDatabaseRestoreButton");
  await expect.poll(status).toContain(DISK_FULL);
  await page.click("#settingCancelButton");

  rmSync(filler);
  await page.click(".capture-card-retry");
  await page.waitForSelector(".capture-card.uploaded");
  await program.stop();

  fillDisk();
  // The page to wait for is a data: URL with a retry button, not the program's usual page.
  const failed = await start(/^data:.*btn-retry/);
  await failed.page.getByText(`${DISK_FULL} Your records are still in ${storage}.`).waitFor();
  await failed.stop();

  rmSync(filler);
  const api = await signInToApi(await apiUrlOf((await start()).page));
  // Exactly one photo: the retry saved it once, and neither the failed restore nor the failed
  // start lost it.
  expect((await api.photos()).Monday).toHaveLength(1);
});
