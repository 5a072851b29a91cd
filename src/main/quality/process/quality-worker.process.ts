import { connectToMain } from "@vistrel/shell/service";
import { QualityWorker } from "./quality-worker.ts";

// Ctrl+C and a logout signal every process of the program. Ending first would count as a crash and switch the
// feature off for good, so this process waits for the main process to close it.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => {});

const main = connectToMain();
const worker = new QualityWorker({ post: main.post, exit: () => setImmediate(() => process.exit(0)) });
main.onMessage((message) => void worker.handle(message));
