// Runs the simulated Wi-Fi microscopes and posts their ports, in the script's order.
import { parentPort, workerData } from "node:worker_threads";
import type { SimulatedWifiDevice } from "./script.ts";
import { SimulatedWifiMicroscope } from "./wifi-microscope.ts";

const devices = workerData as SimulatedWifiDevice[];
parentPort!.postMessage(
  await Promise.all(devices.map((device) => device.ports ?? new SimulatedWifiMicroscope(device).start())),
);
