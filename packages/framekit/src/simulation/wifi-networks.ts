import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { builtFile } from "../built-file.ts";
import type { ListWifiNetworks, WifiNetwork, WifiPorts } from "../wifi/types.ts";
import type { SimulatedWifiDevice } from "./script.ts";
import { LOOPBACK } from "./wifi-microscope.ts";

/** One network for each simulated Wi-Fi microscope. The servers start with the first call and end with the process. */
export function simulatedWifiNetworks(devices: SimulatedWifiDevice[]): ListWifiNetworks {
  let networks: Promise<WifiNetwork[]> | undefined;
  const start = async () => {
    const worker = new Worker(builtFile("wifi-microscopes.worker"), { workerData: devices });
    const [ports] = (await once(worker, "message")) as [WifiPorts[]];
    worker.unref();
    return ports.map((own, index) => ({
      id: `simulated-${index + 1}`,
      address: LOOPBACK,
      gateway: LOOPBACK,
      ports: own,
      simulated: true,
    }));
  };
  return () => {
    networks ??= start();
    return networks;
  };
}
