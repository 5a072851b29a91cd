// Starts and closes a quality process.
import { fileURLToPath } from "node:url";
import type { ServiceProcess, Shell } from "@vistrel/shell";
import { builtFile } from "../foundation/built-file.ts";
import type { QualityProcessReply, QualityProcessRequest } from "./protocol.ts";
import type { Installation } from "./quality-models.ts";

const QUALITY_PROCESS_CLOSE_TIMEOUT_MS = 3000;

export type QualityProcess = ServiceProcess<QualityProcessRequest, QualityProcessReply>;
export type QualityApp = Installation & Pick<Shell, "startService">;

export function startQualityUtilityProcess(app: QualityApp): QualityProcess {
  return app.startService(fileURLToPath(builtFile("quality-worker.process.js")), {
    name: "Orbelle Quality Inference",
  });
}

/** Resolves once the process has exited or has been killed. Never rejects. */
export function closeQualityUtilityProcess(worker: QualityProcess): Promise<void> {
  // Without a pid there is no exit to wait for and no close request is sent.
  if (worker.pid === undefined) return Promise.resolve();
  return new Promise((resolve) => {
    // Runs on exit or after the kill, whichever comes first. An exit after one second cancels the
    // timer, so no kill follows.
    const finish = () => {
      clearTimeout(timer);
      worker.off("exit", finish);
      resolve();
    };
    // unref keeps this timer from holding the main process open.
    const timer = setTimeout(() => {
      worker.kill();
      finish();
    }, QUALITY_PROCESS_CLOSE_TIMEOUT_MS).unref();
    // Attached before the request goes out, so that an immediate exit is not missed.
    worker.on("exit", finish);
    worker.post({ type: "close" });
  });
}
