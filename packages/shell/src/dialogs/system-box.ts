// A native error dialog, for when the browser is missing or cannot start.
import { spawn } from "node:child_process";
import { utf8Environment } from "../utf8-environment.ts";

function commands(title: string, message: string): string[][] {
  if (process.platform === "darwin") {
    const script =
      "on run argv\ndisplay alert (item 1 of argv) message (item 2 of argv) as critical\nend run";
    return [["osascript", "-e", script, title, message]];
  }
  if (process.platform === "win32") {
    const show = "[Windows.Forms.MessageBox]::Show($env:BOX_MESSAGE, $env:BOX_TITLE)";
    return [["powershell", "-NoProfile", "-Command", `Add-Type -AssemblyName System.Windows.Forms; ${show}`]];
  }
  return [
    ["zenity", "--error", "--no-markup", `--title=${title}`, `--text=${message}`],
    ["kdialog", "--title", title, "--error", message],
    ["xmessage", "-center", "-title", title, message],
  ];
}

/** Resolves when the user closes the dialog, or immediately if the system has no dialog tool. */
export async function showSystemBox(title: string, message: string): Promise<void> {
  for (const [command, ...args] of commands(title, message)) {
    const shown = await new Promise<boolean>((resolve) => {
      const env = { ...utf8Environment(), BOX_TITLE: title, BOX_MESSAGE: message };
      const child = spawn(command!, args, { stdio: "ignore", env });
      child.once("error", () => resolve(false));
      child.once("exit", () => resolve(true));
    });
    if (shown) return;
  }
}
