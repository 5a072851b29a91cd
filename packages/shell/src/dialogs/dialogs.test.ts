import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import type { Dialogs } from "../api.ts";
import { evaluate, press, session, startTestShell, type TestShell } from "../test-shell.ts";
import { ShellDialogs } from "./dialogs.ts";
import { ScriptedAnswers } from "./scripted-answers.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "dialogs-"));
  return () => rm(folder, { recursive: true, force: true });
});

const BOX = { message: "Really?", buttons: ["Yes", "Perhaps", "No"], cancelButton: 1 };

test("scripted answers are used in order, and later dialogs are cancelled", async () => {
  const file = join(folder, "answers");
  await writeFile(file, '{"button": 0}\n\n{"paths": ["/a/b"]}\n{"cancelled": true}\n{"button": 7}\n');
  const dialogs = new ShellDialogs("en", () => Promise.reject(new Error("asked")), new ScriptedAnswers(file));
  expect(await dialogs.message(BOX)).toBe(0);
  expect(await dialogs.openFolder({})).toBe("/a/b");
  expect(await dialogs.saveFile({})).toBeNull();
  // No such button.
  expect(await dialogs.message(BOX)).toBe(1);
  expect(await dialogs.message(BOX)).toBe(1);
  expect(await dialogs.openFile({})).toBeNull();
});

test.each([
  ["the proposed file", "data/backups/new.zip", ["data", "data/backups"]],
  ["another folder", "new.zip", []],
  ["nothing", null, []],
])("a proposed folder that is missing exists while the user chooses %s", async (_, choice, left) => {
  const startPath = join(folder, "data/backups/new.zip");
  const ask = vi.fn(async () => {
    expect(await readdir(join(folder, "data"))).toEqual(["backups"]);
    return choice && join(folder, choice);
  });
  await new ShellDialogs("de", ask, null).saveFile({ startPath });
  expect(ask).toHaveBeenCalledWith(
    { kind: "save-file", picker: { startPath, title: "Speichern" } },
    expect.anything(),
    undefined,
  );
  expect(await readdir(folder, { recursive: true })).toEqual(left);
});

describe("in a dialog window", () => {
  let running: TestShell;
  beforeAll(async () => {
    running = await startTestShell();
    // An open window keeps the browser running between dialogs.
    await running.openPage();
    // The browser is already running headless; this makes the shell open dialogs instead of cancelling them.
    process.env.ORBELLE_HEADLESS = "0";
  });
  afterAll(() => running[Symbol.asyncDispose]());

  const dialog = () => running.shell.allWindows()[1]!;

  const shows = (text: string) => async () =>
    expect.poll(() => evaluate(dialog(), "document.body.innerText")).toContain(text);

  async function answer<T>(
    ask: (dialogs: Dialogs) => Promise<T>,
    ...keys: (string | (() => Promise<unknown>))[]
  ) {
    const given = ask(running.shell.dialogs);
    // Throws, and is retried, until the dialog's page has loaded.
    await expect.poll(() => evaluate(dialog(), "document.activeElement !== document.body")).toBe(true);
    for (const key of keys) {
      if (typeof key === "string") await press(dialog(), key);
      else await key();
    }
    return given;
  }

  test.each([
    { keys: ["Enter"], button: 2 },
    { keys: ["Escape"], button: 1 },
    // A foot pedal sends Space for the next photo, even while a dialog is open.
    { keys: [" ", "Escape"], button: 1 },
  ])("the keys $keys press button $button of a message box", async ({ keys, button }) => {
    expect(await answer((dialogs) => dialogs.message({ ...BOX, defaultButton: 2 }), ...keys)).toBe(button);
  });

  test("a key held since before the dialog opened does not confirm it", async () => {
    const hold = async () => {
      const enter = { key: "Enter", code: "Enter", text: "\r", autoRepeat: true };
      await session(dialog()).send("Input.dispatchKeyEvent", { type: "keyDown", ...enter });
    };
    expect(await answer((dialogs) => dialogs.message(BOX), hold, "Escape")).toBe(1);
  });

  test("the parent window takes no input while a dialog is open", async () => {
    const [parent] = running.shell.windows;
    await evaluate(
      parent!,
      `clicks = 0;
      const button = document.body.appendChild(document.createElement("button"));
      button.style = "position: fixed; inset: 0";
      button.onclick = () => clicks++;`,
    );
    const click = async () => {
      for (const type of ["mousePressed", "mouseReleased"] as const) {
        const event = { type, x: 50, y: 50, button: "left", clickCount: 1 } as const;
        await session(parent!).send("Input.dispatchMouseEvent", event);
      }
    };
    await answer((dialogs) => dialogs.message({ ...BOX, parent }), click, "Escape");
    expect(await evaluate(parent!, "clicks")).toBe(0);
    await click();
    expect(await evaluate(parent!, "clicks")).toBe(1);
  });

  test("an iframe whose document had the focus has the focus again after a dialog", async () => {
    const [parent] = running.shell.windows;
    await evaluate(
      parent!,
      `document.body.appendChild(document.createElement("iframe")).contentWindow.focus()`,
    );
    await answer((dialogs) => dialogs.message({ ...BOX, parent }), "Escape");
    await expect.poll(() => evaluate(parent!, "document.activeElement.tagName")).toBe("IFRAME");
  });

  test("closing a message box returns the cancel button", async () => {
    const close = async () => dialog().close();
    expect(await answer((dialogs) => dialogs.message(BOX), close)).toBe(1);
  });

  test("files and folders are chosen with the keyboard", async () => {
    await mkdir(join(folder, "inner"));
    for (const name of ["b10.jpg", "b9.jpg", "notes.txt", ".hidden.jpg", "inner/deep.jpg"]) {
      await writeFile(join(folder, name), "");
    }
    const picker = { startPath: folder, filters: [{ name: "Images", extensions: ["jpg"] }] };
    expect(await answer((dialogs) => dialogs.openFile(picker), "End", "Enter")).toBe(join(folder, "b10.jpg"));
    expect(
      await answer((dialogs) => dialogs.openFile(picker), "Home", "Enter", shows("deep"), "Home", "Enter"),
    ).toBe(join(folder, "inner/deep.jpg"));
    const choose = async () => {
      await evaluate(dialog(), "document.querySelector('button.main').click()");
    };
    expect(await answer((dialogs) => dialogs.openFolder(picker), choose)).toBe(folder);
    expect(await answer((dialogs) => dialogs.openFolder(picker), "Home", choose)).toBe(join(folder, "inner"));
    expect(await answer((dialogs) => dialogs.openFolder(picker), "Escape")).toBeNull();
  });

  test("a folder picker shows files that cannot be chosen, in the current language", async () => {
    await writeFile(join(folder, "photo.jpeg"), "");
    let language = "en";
    running.shell.dialogs.useLanguage(() => language);
    language = "de";
    const click = (selector: string) => () =>
      evaluate(dialog(), `document.querySelector("${selector}").click()`);
    const steps = [shows("photo.jpeg"), shows("Ordner wählen"), click("[aria-disabled]"), "Home"];
    const ask = (dialogs: Dialogs) => dialogs.openFolder({ startPath: folder });
    expect(await answer(ask, ...steps, click("button.main"))).toBe(folder);
    language = "en";
  });

  test("closing a window raises the open dialog", async () => {
    const [window] = running.shell.windows;
    window!.once("close", (event) => event.cancel());
    const close = async () => {
      const focus = vi.spyOn(dialog(), "focus");
      window!.close();
      await expect.poll(() => focus).toHaveBeenCalled();
    };
    await answer((dialogs) => dialogs.message(BOX), close, "Escape");
  });

  test("a typed path applies without Enter, and a nonexistent one selects nothing", async () => {
    await mkdir(join(folder, "inner"));
    const choose = () => evaluate(dialog(), "document.querySelector('button.main').click()");
    const type = (path: string) => () =>
      evaluate(dialog(), `document.querySelector("input").value = ${JSON.stringify(path)}`);
    expect(
      await answer(
        (dialogs) => dialogs.openFolder({ startPath: folder }),
        type(join(folder, "nowhere")),
        choose,
        shows("Could not open folder"),
        choose,
        type(join(folder, "inner")),
        choose,
      ),
    ).toBe(join(folder, "inner"));
  });

  test("a new folder is created and chosen without Enter", async () => {
    const typeName = async () => {
      await evaluate(dialog(), "document.querySelector('footer button').click()");
      await session(dialog()).send("Input.insertText", { text: "Praxis" });
    };
    const choose = async () => {
      const button = "document.querySelector('button.main')";
      await evaluate(dialog(), `${button}.focus(), ${button}.click()`);
    };
    const picker = { startPath: folder };
    expect(await answer((dialogs) => dialogs.openFolder(picker), typeName, choose)).toBe(
      join(folder, "Praxis"),
    );
    expect(await readdir(folder)).toEqual(["Praxis"]);
    // The name is taken: nothing else is chosen instead.
    const refused = [typeName, choose, shows("Could not create folder"), "Escape"];
    expect(await answer((dialogs) => dialogs.openFolder(picker), ...refused)).toBeNull();
  });

  test("a long text scrolls, and its buttons stay in view", async () => {
    const seen = async () => {
      await expect.poll(() => evaluate(dialog(), "innerHeight")).toBeGreaterThan(500);
      const { top, bottom, room } = (await evaluate(
        dialog(),
        `({ ...document.querySelector("button").getBoundingClientRect().toJSON(), room: innerHeight })`,
      )) as Record<string, number>;
      expect(top).toBeGreaterThan(0);
      expect(bottom).toBeLessThan(room!);
      expect(
        await evaluate(dialog(), "document.querySelector('h1').getBoundingClientRect().top"),
      ).toBeGreaterThan(0);
    };
    const box = { ...BOX, detail: "One more line\n".repeat(200) };
    expect(await answer((dialogs) => dialogs.message(box), seen, "Escape")).toBe(1);
  });

  test("a file is saved in the selected folder", async () => {
    await mkdir(join(folder, "inner"));
    const startPath = join(folder, "report");
    const point = () => evaluate(dialog(), "document.querySelector('.folder').click()");
    const inside = async () =>
      expect.poll(() => evaluate(dialog(), "document.querySelector('input').value")).toMatch(/inner$/);
    expect(await answer((dialogs) => dialogs.saveFile({ startPath }), point, "Enter", inside, "Enter")).toBe(
      join(folder, "inner/report"),
    );
  });

  test("overwriting a file requires a confirmation", async () => {
    await writeFile(join(folder, "report.zip"), "");
    const filters = [{ name: "ZIP", extensions: ["zip"] }];
    const startPath = join(folder, "report");
    expect(
      await answer(
        (dialogs) => dialogs.saveFile({ startPath, filters }),
        "Enter",
        shows('"report" exists already'),
        "Enter",
      ),
    ).toBe(join(folder, "report.zip"));
  });
});
