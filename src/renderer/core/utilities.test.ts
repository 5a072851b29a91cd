import { afterEach, expect, it, vi } from "vitest";
import { type PageCapture, state } from "./state.ts";
import { runUiAction, syncTemporaryCaptureCloseState, unsavedDirectUploadCaptures } from "./utilities.ts";

afterEach(() => {
  state.captures = [];
  vi.unstubAllGlobals();
});

const capture = (fields: Partial<PageCapture>) => ({ storageMode: "session", ...fields }) as PageCapture;

it("restores the buttons' disabled state after the warning dialog closes", async () => {
  const save = { disabled: false } as HTMLButtonElement;
  const remove = { disabled: true } as HTMLButtonElement;
  const showWarningDialog = vi.fn(async () => expect(save.disabled).toBe(true));
  vi.stubGlobal("OrbelleDesktopAPI", { showWarningDialog });
  const onError = vi.fn();
  const fail = () => Promise.reject(new Error("disk is full"));
  const result = await runUiAction(fail, { buttons: [save, remove], title: "T", message: "M", onError });
  expect(result).toEqual({ ok: false });
  expect(showWarningDialog).toHaveBeenCalledWith({ title: "T", message: "M", detail: "disk is full" });
  expect(onError).toHaveBeenCalledWith("disk is full");
  expect([save.disabled, remove.disabled]).toEqual([false, true]);
});

it("sends the close state when it changed, and again when the sending failed", async () => {
  const send = vi.fn(async (_: unknown) => ({ ok: true }));
  vi.stubGlobal("OrbelleDesktopAPI", { setTemporaryCaptureCloseState: send });
  state.captureInFlight = true;
  syncTemporaryCaptureCloseState();
  state.captureInFlight = false;
  expect(send).toHaveBeenLastCalledWith({ unsavedCount: 0, operationInFlight: false });

  state.captures = [capture({ storageMode: "temporary" })];
  send.mockRejectedValueOnce(new Error("channel closed"));
  syncTemporaryCaptureCloseState();
  await Promise.resolve();
  await Promise.resolve();
  syncTemporaryCaptureCloseState();
  syncTemporaryCaptureCloseState();
  expect(send).toHaveBeenCalledTimes(3);
  expect(send).toHaveBeenLastCalledWith({ unsavedCount: 1, operationInFlight: false });
});

it("counts a direct capture as saved once it has a remote image", () => {
  const failed = capture({ uploadStatus: "failed" });
  state.captures = [
    capture({}),
    failed,
    capture({ uploadStatus: "failed", remoteImageId: "7" }),
    capture({ storageMode: "temporary", uploadStatus: "uploaded" }),
  ];
  expect(unsavedDirectUploadCaptures()).toEqual([failed]);
});
