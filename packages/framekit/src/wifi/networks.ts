// Lists the wireless interfaces of this computer and their gateways. Nothing here sends a packet.
import { execFile } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";
import { isIPv4 } from "node:net";
import { networkInterfaces } from "node:os";
import { promisify } from "node:util";
import type { ListWifiNetworks, WifiPorts } from "./types.ts";

const DEFAULT_PORTS: WifiPorts = { http: 8080, h264: 8888 };
const COMMAND_TIMEOUT_MS = 10_000;

/** The operating system's sources of network information. Each resolves to nothing when it fails. */
export interface NetworkSystem {
  platform: string;
  interfaces: typeof networkInterfaces;
  readFile(path: string): Promise<string>;
  readFolder(path: string): Promise<string[]>;
  run(program: string, args: string[]): Promise<string>;
}

const THIS_SYSTEM: NetworkSystem = {
  platform: process.platform,
  interfaces: networkInterfaces,
  readFile: (path) => readFile(path, "utf8").catch(() => ""),
  readFolder: (path) => readdir(path).catch(() => []),
  run: (program, args) =>
    promisify(execFile)(program, args, { timeout: COMMAND_TIMEOUT_MS, windowsHide: true }).then(
      ({ stdout }) => stdout,
      () => "",
    ),
};

/** Pairs of a wireless interface's name and its gateway. */
type Gateways = [name: string, gateway: string][];

async function linuxGateways(system: NetworkSystem): Promise<Gateways> {
  const gateways: Gateways = [];
  const routes = await system.readFile("/proc/net/route");
  for (const [, name, hex] of routes.matchAll(/^(\S+)\s+0{8}\s+(?!0{8})([0-9A-F]{8})\s/gm)) {
    const entries = await system.readFolder(`/sys/class/net/${name}`);
    if (entries.includes("wireless") || entries.includes("phy80211")) {
      gateways.push([name!, Buffer.from(hex!, "hex").reverse().join(".")]);
    }
  }
  return gateways;
}

async function macGateways(system: NetworkSystem): Promise<Gateways> {
  const ports = await system.run("networksetup", ["-listallhardwareports"]);
  const gateways: Gateways = [];
  for (const [, name] of ports.matchAll(/^Hardware Port: (?:Wi-Fi|WLAN|AirPort)\nDevice: (\w+)/gm)) {
    gateways.push([name!, (await system.run("ipconfig", ["getoption", name!, "router"])).trim()]);
  }
  return gateways;
}

const WINDOWS_QUERY = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
[Net.NetworkInformation.NetworkInterface]::GetAllNetworkInterfaces() |
  Where-Object NetworkInterfaceType -eq Wireless80211 |
  ForEach-Object { foreach ($g in $_.GetIPProperties().GatewayAddresses) { $g.Address.ToString() + ' ' + $_.Name } }`;

async function windowsGateways(system: NetworkSystem): Promise<Gateways> {
  const lines = await system.run("powershell", ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_QUERY]);
  return [...lines.matchAll(/^\s*(\S+) (.+)$/gm)].map(([, gateway, name]) => [name!, gateway!]);
}

/** Creates the function that lists the connected wireless networks. It is cheap enough to poll. */
export function wirelessNetworks(system = THIS_SYSTEM): ListWifiNetworks {
  let cached: { interfaces: string; gateways: Promise<Gateways> } | undefined;
  const findGateways = (interfaces: string) => {
    if (system.platform === "linux") return linuxGateways(system);
    // The other systems need a child process, which runs only after the interfaces have changed.
    const find = system.platform === "win32" ? windowsGateways : macGateways;
    if (cached?.interfaces !== interfaces) cached = { interfaces, gateways: find(system) };
    return cached.gateways;
  };
  return async () => {
    const interfaces = system.interfaces();
    const gateways = await findGateways(JSON.stringify(interfaces));
    return [...new Map(gateways.filter(([, gateway]) => isIPv4(gateway)))].flatMap(([id, gateway]) => {
      const address = interfaces[id]?.find(({ family }) => family === "IPv4")?.address;
      return address ? [{ id, address, gateway, ports: DEFAULT_PORTS }] : [];
    });
  };
}

/** The MAC address of a host that was just contacted, from the ARP cache. Empty if the cache has no entry. */
export async function hardwareAddress(host: string, system = THIS_SYSTEM): Promise<string> {
  const table =
    system.platform === "linux"
      ? await system.readFile("/proc/net/arp")
      : await system.run("arp", [system.platform === "win32" ? "-a" : "-n", host]);
  const entry = table.split("\n").find((line) => line.split(/[\s()]+/).includes(host));
  return /(?:[0-9a-f]{1,2}[:-]){5}[0-9a-f]{1,2}/i.exec(entry ?? "")?.[0] ?? "";
}
