// Single-instance lock per user-data folder: the first instance listens on a local socket, and later instances send
// it their command line.
import { createHash } from "node:crypto";
import { chmodSync, mkdirSync, openSync, rmSync, statSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join } from "node:path";

export interface Handover {
  commandLine: string[];
  workingFolder: string;
}

const MAX_HANDOVER_BYTES = 1024 * 1024;
const HANDOVER_TIMEOUT_MS = 10_000;
/** Error codes that mean the other instance has exited or is exiting. */
const ENDED = ["ECONNREFUSED", "ECONNRESET", "ENOENT", "EPIPE"];

function socketPath(userData: string): string {
  // Socket paths are silently truncated at about 100 bytes; the path through the folder's descriptor is short.
  if (process.platform === "linux") return `/proc/self/fd/${openSync(userData, "r")}/instance.sock`;
  if (process.platform !== "win32") return join(userData, "instance.sock");
  const name = createHash("sha256").update(userData.toLowerCase()).digest("hex").slice(0, 32);
  return `\\\\.\\pipe\\${name}`;
}

/** Resolves to a function that releases the lock, or to null if another instance holds it and received `own`. */
export async function claimInstance(
  userData: string,
  own: Handover,
  onSecond: (handover: Handover) => void,
): Promise<(() => void) | null> {
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  const path = socketPath(userData);
  for (;;) {
    const server = await listen(path, userData, onSecond);
    if (server) {
      // The folder holds session cookies and logs, and may already exist with the default mode.
      chmodSync(userData, 0o700);
      return () => {
        // Closing the server removes its socket file before the call returns.
        server.close();
      };
    }
    if (await handOver(path, own)) return null;
  }
}

function listen(
  path: string,
  folder: string,
  onSecond: (handover: Handover) => void,
): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      let text = "";
      socket.setEncoding("utf8");
      socket.on("error", () => socket.destroy());
      socket.on("data", (part: string) => {
        text += part;
        if (text.length > MAX_HANDOVER_BYTES) socket.destroy();
      });
      socket.on("end", () => {
        socket.end("taken");
        try {
          onSecond(JSON.parse(text) as Handover);
        } catch {
          // Not JSON, so not sent by another instance.
        }
      });
    });
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE") resolve(null);
      // The original error names the /proc path, which means nothing to the user.
      else reject(new Error(`The program cannot write to its folder ${folder} (${error.code})`));
    });
    server.listen(path, () => {
      // The lock must not keep the event loop alive.
      server.unref();
      resolve(server);
    });
  });
}

/** Resolves to false if no instance is listening, as with the stale socket file of a killed one. */
function handOver(path: string, handover: Handover): Promise<boolean> {
  const tried = fileIdentity(path);
  return new Promise((resolve, reject) => {
    const socket = connect(path, () => socket.end(JSON.stringify(handover)));
    socket.resume();
    socket.setTimeout(HANDOVER_TIMEOUT_MS, () =>
      socket.destroy(
        new Error("The program is already running but is not responding. Please close it and try again."),
      ),
    );
    socket.once("end", () => resolve(true));
    socket.once("error", (error: NodeJS.ErrnoException) => {
      if (!ENDED.includes(error.code ?? "")) reject(error);
      try {
        // If the file has changed, another starting instance won the race and the file is its lock.
        if (error.code === "ECONNREFUSED" && fileIdentity(path) === tried) rmSync(path, { force: true });
        resolve(false);
      } catch (failure) {
        reject(failure);
      }
    });
  });
}

/** Identifies a file by inode and change time, to distinguish it from a replacement at the same path. */
function fileIdentity(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? `${found.ino} ${found.ctimeMs}` : "";
}
