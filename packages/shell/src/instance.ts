// One instance per user-data folder: the first listens on a local socket, later ones hand it their command line.
import { createHash } from "node:crypto";
import { mkdirSync, openSync, rmSync, statSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join } from "node:path";

export interface Handover {
  commandLine: string[];
  workingFolder: string;
}

const MAX_HANDOVER_BYTES = 1024 * 1024;
const PATIENCE_MS = 10_000;
/** How it looks when the other instance has ended or is just ending. */
const ENDED = ["ECONNREFUSED", "ECONNRESET", "ENOENT", "EPIPE"];

function socketPath(userData: string): string {
  // The system cuts a socket's address off after a hundred letters, without a word; an open folder has a short one.
  if (process.platform === "linux") return `/proc/self/fd/${openSync(userData, "r")}/instance.sock`;
  if (process.platform !== "win32") return join(userData, "instance.sock");
  const name = createHash("sha256").update(userData.toLowerCase()).digest("hex").slice(0, 32);
  return `\\\\.\\pipe\\${name}`;
}

/** The way to release the claim, or null when another instance holds the folder and has taken the hand-over. */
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
          // Whatever wrote this was not the program.
        }
      });
    });
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE") resolve(null);
      // The error itself names a path that nobody would find.
      else reject(new Error(`The program cannot write to its folder ${folder} (${error.code})`));
    });
    server.listen(path, () => {
      // The lock alone is no reason to go on running.
      server.unref();
      resolve(server);
    });
  });
}

/** False when nobody listens any more: the socket file was left by an instance that was killed. */
function handOver(path: string, handover: Handover): Promise<boolean> {
  const tried = fileMark(path);
  return new Promise((resolve, reject) => {
    const socket = connect(path, () => socket.end(JSON.stringify(handover)));
    socket.resume();
    socket.setTimeout(PATIENCE_MS, () =>
      socket.destroy(
        new Error("The program runs already, but it does not answer. Please end it and try again."),
      ),
    );
    socket.once("end", () => resolve(true));
    socket.once("error", (error: NodeJS.ErrnoException) => {
      if (!ENDED.includes(error.code ?? "")) reject(error);
      try {
        // Another starter may have been faster, and the file is then its lock.
        if (error.code === "ECONNREFUSED" && fileMark(path) === tried) rmSync(path, { force: true });
        resolve(false);
      } catch (failure) {
        reject(failure);
      }
    });
  });
}

/** Tells a file from a later one of the same name. */
function fileMark(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? `${found.ino} ${found.ctimeMs}` : "";
}
