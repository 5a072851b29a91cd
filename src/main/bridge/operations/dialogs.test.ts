/*
 * Checks which button Enter presses in the confirmation. The fake dialog answers with the default
 * button, so 0 stands for OK and 1 for Cancel.
 */
import type { MessageBox, Shell } from "@vistrel/shell";
import { expect, test } from "vitest";
import { showConfirmDialog } from "./dialogs.ts";

test.each([
  ["confirms", {}, true],
  ["cancels when OK deletes something for good", { defaultToCancel: true }, false],
])("Enter %s", async (_, options, confirmed) => {
  const message = async ({ defaultButton = 0 }: MessageBox) => defaultButton;
  const shell = { locale: "en", dialogs: { message } } as unknown as Shell;
  expect(await showConfirmDialog(shell, { message: "Continue?", ...options })).toBe(confirmed);
});
