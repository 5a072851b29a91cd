import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { build } from "esbuild";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  atomicWriteFile,
  atomicWriteFilePairSync,
  atomicWriteFileSync,
  makeFolderSync,
} from "./atomic-file.ts";

let folder: string;
beforeEach(() => {
  folder = fs.mkdtempSync(join(tmpdir(), "atomic-"));
});
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true });
});

const contents = () =>
  Object.fromEntries(
    fs.readdirSync(folder).map((name) => [name, fs.readFileSync(join(folder, name), "utf8")]),
  );

const writes: [string, (name: string, data: string | Uint8Array) => Promise<void>][] = [
  ["atomicWriteFile", (name, data) => atomicWriteFile(join(folder, name), data)],
  ["atomicWriteFileSync", async (name, data) => atomicWriteFileSync(join(folder, name), data)],
];

test.each(writes)("%s creates and replaces, and leaves nothing else behind", async (_, write) => {
  await write("a", "old");
  await write("a", Uint8Array.of(0xc3, 0xa9));
  expect(contents()).toEqual({ a: "é" });
  fs.chmodSync(join(folder, "a"), 0o600);
  await write("a", "patient");
  expect(fs.statSync(join(folder, "a")).mode & 0o777).toBe(0o600);
  await expect(write("missing/a", "x")).rejects.toMatchObject({ code: "ENOENT" });
});

test("writes to one path run one after another, and one that fails does not stop the next", async () => {
  const data = Array.from({ length: 20 }, (_, index) => `${index}`.repeat(10_000));
  fs.mkdirSync(join(folder, "blocked"));
  const results = await Promise.allSettled([
    atomicWriteFile(join(folder, "blocked"), "a folder has the name"),
    ...data.map((text) => atomicWriteFile(join(folder, "a"), text)),
  ]);
  expect(results.map((result) => result.status)).toEqual(["rejected", ...data.map(() => "fulfilled")]);
  expect(fs.readFileSync(join(folder, "a"), "utf8")).toBe(data.at(-1));
  expect(fs.readdirSync(folder).sort()).toEqual(["a", "blocked"]);
});

test.runIf(process.platform !== "win32")("a new folder is written down in the ones above it", () => {
  const opened = vi.spyOn(fs, "openSync");
  const flushed = vi.spyOn(fs, "fsyncSync");
  makeFolderSync(join(folder, "clinic/session"));
  makeFolderSync(join(folder, "clinic/session"));
  expect(opened.mock.calls.map(([path]) => path)).toEqual([join(folder, "clinic"), folder]);
  expect(flushed).toHaveBeenCalledTimes(2);
});

// Without the first flush a power cut can leave an empty file; without the second it can undo the rename.
test.runIf(process.platform !== "win32").each(writes)(
  "%s writes, flushes, renames, and flushes the folder",
  async (_, write) => {
    const steps = await recordDiskSteps();
    await write("a", "photo");
    expect(steps).toEqual(["write temporary", "flush temporary", "rename to a", "flush folder"]);
  },
);

/** Records the writes, flushes and renames of both `fs` APIs, in order of completion. */
async function recordDiskSteps(): Promise<string[]> {
  const steps: string[] = [];
  const nameOf = (path: unknown) =>
    path === folder ? "folder" : basename(String(path)).replace(/^\..*\.tmp$/, "temporary");
  const written = ([path, , options]: unknown[]) => {
    steps.push(`write ${nameOf(path)}`);
    if ((options as { flush?: boolean } | undefined)?.flush) steps.push(`flush ${nameOf(path)}`);
  };
  const renamed = ([, path]: unknown[]) => steps.push(`rename to ${nameOf(path)}`);
  const flushed = (descriptor: unknown) => {
    // A file's flush is listed with its write.
    if (fs.fstatSync(descriptor as number).ino === fs.statSync(folder).ino) steps.push("flush folder");
  };
  const after = (owner: object, method: string, record: (args: unknown[], self: FileHandle) => void) => {
    const methods = owner as Record<string, (...args: unknown[]) => unknown>;
    const original = methods[method]!;
    vi.spyOn(methods, method).mockImplementation(function (this: FileHandle, ...args) {
      const result = original.apply(this, args);
      return result instanceof Promise ? result.then(() => record(args, this)) : record(args, this);
    });
  };
  const handle = await fs.promises.open(folder);
  await handle.close();
  after(fs, "writeFileSync", written);
  after(fs, "renameSync", renamed);
  after(fs, "fsyncSync", ([descriptor]) => flushed(descriptor));
  after(fs.promises, "writeFile", written);
  after(fs.promises, "rename", renamed);
  after(Object.getPrototypeOf(handle), "sync", (_, self) => flushed(self.fd));
  return steps;
}

describe("when a file operation fails", () => {
  const STEPS = ["writeFile", "link", "copyFile", "rename", "rm", "open", "fsync"] as const;

  /** Makes the `nth` file operation from now on fail, and reports whether that call was reached. */
  function failStep(nth: number): { error: Error; reached: () => boolean } {
    const error = Object.assign(new Error("input/output error"), { code: "EIO" });
    let calls = 0;
    for (const step of STEPS) {
      const original = fs[`${step}Sync`] as (...args: unknown[]) => unknown;
      vi.spyOn(fs, `${step}Sync`).mockImplementation(((...args: unknown[]) => {
        calls += 1;
        if (calls === nth) throw error;
        return original(...args);
      }) as never);
      if (step === "fsync") continue;
      const promised = fs.promises[step] as (...args: unknown[]) => Promise<unknown>;
      vi.spyOn(fs.promises, step).mockImplementation((async (...args: unknown[]) => {
        calls += 1;
        if (calls === nth) throw error;
        return promised(...args);
      }) as never);
    }
    return { error, reached: () => calls >= nth };
  }

  const both = [
    [
      "the pair",
      async (a: string, b: string) =>
        atomicWriteFilePairSync([
          { targetPath: join(folder, "a"), data: a },
          { targetPath: join(folder, "b"), data: b },
        ]),
    ],
    ["one file", async (a: string) => atomicWriteFile(join(folder, "a"), a)],
  ] as const;

  test.each(both)("%s is entirely new or entirely old, whichever operation fails", async (_, write) => {
    let failures = 0;
    for (let nth = 1; ; nth += 1) {
      fs.writeFileSync(join(folder, "a"), "old a");
      fs.writeFileSync(join(folder, "b"), "old b");
      const step = failStep(nth);
      const failure = await write("new a", "new b").catch((error) => error);
      vi.restoreAllMocks();
      if (!step.reached()) break;
      const { a, b, ...rest } = contents();
      if (failure) {
        failures += 1;
        expect(failure).toBe(step.error);
        expect([a, b]).toEqual(["old a", "old b"]);
      } else {
        expect(a).toBe("new a");
      }
      // A failed removal may leave a hidden sibling; every other failure is cleaned up.
      expect(Object.keys(rest).every((name) => name.startsWith("."))).toBe(true);
      for (const name of Object.keys(rest)) fs.rmSync(join(folder, name));
    }
    expect(failures).toBeGreaterThanOrEqual(3);
  });

  test("a newly created file is removed again", () => {
    fs.writeFileSync(join(folder, "b"), "old b");
    const rename = fs.renameSync;
    vi.spyOn(fs, "renameSync")
      .mockImplementationOnce(rename)
      .mockImplementationOnce(() => {
        throw new Error("second install");
      });
    const entries = ["a", "b"].map((name) => ({ targetPath: join(folder, name), data: "new" }));
    expect(() => atomicWriteFilePairSync(entries)).toThrow("second install");
    expect(contents()).toEqual({ b: "old b" });
  });

  test("a drive without hard links is backed up by copying", () => {
    vi.spyOn(fs, "linkSync").mockImplementation(() => {
      throw Object.assign(new Error("no links"), { code: "EPERM" });
    });
    fs.writeFileSync(join(folder, "a"), "old");
    atomicWriteFileSync(join(folder, "a"), "new");
    expect(contents()).toEqual({ a: "new" });
  });
});

test("a kill at any moment of 1,000 settings and file writes leaves every file intact", async () => {
  const program = join(folder, "writer.mjs");
  await build({
    stdin: { contents: ENDLESS_WRITER, resolveDir: import.meta.dirname, loader: "ts" },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: program,
  });
  let written = 0;
  while (written < 1_000) {
    written += await runAndKill(program);
    const settings = JSON.parse(fs.readFileSync(join(folder, "settings.json"), "utf8"));
    expect(settings.lastUiMode).toBe(settings.lastSessionFolderPath);
    for (const name of ["photo", "calibration.json", "calibration.jpeg"]) {
      const text = fs.readFileSync(join(folder, name), "utf8");
      expect(text).toBe(text.slice(0, 8).repeat(10_000));
    }
  }
});

const ENDLESS_WRITER = `
  import { writeSync } from "node:fs";
  import { AppSettingsStore } from "./settings/app-settings.ts";
  import { atomicWriteFile, atomicWriteFilePairSync } from "./atomic-file.ts";
  const folder = process.argv[2];
  const store = new AppSettingsStore("en", folder);
  for (let count = 10_000_000; ; count += 1) {
    store.update({ lastUiMode: String(count), lastSessionFolderPath: String(count) });
    const data = String(count).repeat(10_000);
    await atomicWriteFile(folder + "/photo", data);
    const pair = ["calibration.json", "calibration.jpeg"];
    atomicWriteFilePairSync(pair.map((name) => ({ targetPath: folder + "/" + name, data })));
    writeSync(1, "....");
  }
`;

/** Each start takes much longer than a few files. */
const FILES_BEFORE_KILL = 40;

/** Returns how many files were written before the kill. */
async function runAndKill(program: string): Promise<number> {
  const child = spawn(process.execPath, [program, folder], {
    env: { ...process.env, HOME: folder, TMPDIR: folder },
    stdio: ["ignore", "pipe", "inherit"],
  });
  let written = 0;
  child.stdout.on("data", (dots: Buffer) => {
    const before = written;
    written += dots.length;
    if (before < FILES_BEFORE_KILL && written >= FILES_BEFORE_KILL)
      setTimeout(() => child.kill("SIGKILL"), Math.random() * 150);
  });
  await once(child, "close");
  expect(child.signalCode).toBe("SIGKILL");
  return written;
}
