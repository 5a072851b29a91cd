import type { NetworkedBackend } from "./backend.ts";
import { platformBackend } from "./engine/platform-backend.ts";
import { DEFAULT_SCRIPT, loadScript } from "./simulation/script.ts";
import { simulatedBackend } from "./simulation/simulated-backend.ts";
import { wirelessNetworks } from "./wifi/networks.ts";

/** The computer's cameras, plus or replaced by simulated microscopes if requested. */
export function chooseBackend(
  option = "off",
  real = platformBackend(),
  realNetworks = wirelessNetworks(),
): NetworkedBackend {
  const simulation = process.env.FRAMEKIT_SIMULATION || option;
  if (simulation === "off") return { ...real, wifiNetworks: realNetworks };
  if (simulation !== "auto") return simulatedBackend(loadScript(simulation), real.name);
  let hadCamera = false;
  const onCameraFound = () => {
    hadCamera = true;
  };
  // After a microscope was unplugged or its battery ran out, a simulated finger could be mistaken for the patient's.
  const simulated = simulatedBackend(
    () => DEFAULT_SCRIPT,
    real.name,
    () => !hadCamera,
  );
  return {
    ...real,
    vendor: simulated.vendor,
    scan() {
      const found = real.scan();
      hadCamera ||= found.length > 0;
      return [...found, ...simulated.scan()];
    },
    async wifiNetworks() {
      const found = (await realNetworks()).map((network) => ({ ...network, onCameraFound }));
      return [...found, ...(await simulated.wifiNetworks())];
    },
  };
}
