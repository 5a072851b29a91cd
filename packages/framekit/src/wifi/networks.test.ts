import { expect, test, vi } from "vitest";
import { hardwareAddress, type NetworkSystem, wirelessNetworks } from "./networks.ts";

const ipv4 = (address: string) => [{ family: "IPv4", address }];
const INTERFACES = {
  eth0: ipv4("10.0.0.5"),
  wlan0: ipv4("192.168.1.20"),
  en0: ipv4("192.168.1.20"),
  "WLAN 2": ipv4("192.168.1.20"),
};

const OUTPUTS: Record<string, string> = {
  "/proc/net/route": `Iface\tDestination\tGateway \tFlags
eth0\t00000000\t0100000A\t0003
wlan0\t00000000\t0101A8C0\t0003
wlan0\t0001A8C0\t00000000\t0001
`,
  "/proc/net/arp": `192.168.1.10 0x1 0x2 aa:aa:aa:aa:aa:aa * wlan0
192.168.1.1 0x1 0x2 02:11:22:33:44:55 * wlan0
`,
  networksetup: "Hardware Port: Ethernet\nDevice: en1\n\nHardware Port: Wi-Fi\nDevice: en0\n",
  ipconfig: "192.168.1.1\n",
  powershell: "fe80::1%12 WLAN 2\r\n192.168.1.1 WLAN 2\r\n",
  arp: "? (192.168.1.1) at 02:11:22:33:44:55 on en0 ifscope [ethernet]\n",
};

const systemOf = (platform: string) =>
  ({
    platform,
    interfaces: () => INTERFACES,
    readFile: async (path: string) => OUTPUTS[path],
    readFolder: async (path: string) => (path.endsWith("wlan0") ? ["mtu", "wireless"] : ["mtu"]),
    run: vi.fn(async (program: string) => OUTPUTS[program]),
  }) as unknown as NetworkSystem;

test.each([
  ["linux", "wlan0", 0],
  ["darwin", "en0", 2],
  ["win32", "WLAN 2", 1],
])("on %s only the gateway of the wireless interface is listed", async (platform, id, commands) => {
  const system = systemOf(platform);
  const list = wirelessNetworks(system);
  await list();
  expect(await list()).toMatchObject([{ id, address: "192.168.1.20", gateway: "192.168.1.1" }]);
  // Polling starts no further process while the interfaces are unchanged.
  expect(system.run).toHaveBeenCalledTimes(commands);
  expect(await hardwareAddress("192.168.1.1", system)).toBe("02:11:22:33:44:55");
});
