// Node.js child processes: the main process's side. The child's side is `service-child.ts`.
import { type ChildProcess, fork } from "node:child_process";
import { EventEmitter } from "node:events";
import type { ServiceEvents, ServiceOptions, ServiceProcess } from "./api.ts";

export class Service<Request = unknown, Reply = unknown>
  extends EventEmitter<ServiceEvents<Reply>>
  implements ServiceProcess<Request, Reply>
{
  readonly #child: ChildProcess;

  constructor(file: string, { args = [], env, cwd }: ServiceOptions) {
    super();
    this.#child = fork(file, args, {
      // Structured cloning, which preserves typed arrays.
      serialization: "advanced",
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      env: env ?? process.env,
      cwd,
      execArgv: [],
    });
    this.#child.on("message", (message) => this.emit("message", message as Reply));
    this.#child.once("exit", (code) => this.emit("exit", code));
    this.#child.once("error", () => {
      if (this.#child.pid === undefined) this.emit("exit", null);
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  get stdout(): NodeJS.ReadableStream {
    return this.#child.stdout!;
  }

  get stderr(): NodeJS.ReadableStream {
    return this.#child.stderr!;
  }

  post(message: Request): void {
    if (this.#child.connected) this.#child.send(message as object, () => {});
  }

  kill(): void {
    this.#child.kill("SIGKILL");
  }
}
