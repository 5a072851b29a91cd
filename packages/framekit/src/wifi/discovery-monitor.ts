import type { ListWifiNetworks, WifiCoreProbeReport } from "./types.ts";

const NETWORK_CHECK_MS = 2000;
/** A microscope's access point can be up before its video server is, so gateways are asked again, ever more rarely. */
const FIRST_RETRY_MS = 4000;
const LAST_RETRY_MS = 60_000;

type Reason = "enabled" | "resume" | "network-change" | "retry";

export interface WifiDiscoveryOptions {
  networks: ListWifiNetworks;
  /** Runs a discovery. `changedNetworks` holds the ids of the networks that were joined, left or readdressed. */
  probe(reason: Reason, changedNetworks: string[]): Promise<WifiCoreProbeReport | null>;
}

/** Decides when to look for cameras. Does nothing at all while disabled. */
export class WifiDiscoveryMonitor {
  readonly #options: WifiDiscoveryOptions;
  #closed = false;
  /** Set while enabled. */
  #timer: NodeJS.Timeout | null = null;
  #checking = false;
  /** The addresses of each network at the last check; null before the first. */
  #connections: Map<string, string> | null = null;
  #due: { reason: Reason; at: number } | null = null;
  #retryMs = FIRST_RETRY_MS;
  #lastProbe: { at: number; cameras: number; failures: number } | null = null;
  #lastError: string | null = null;

  constructor(options: WifiDiscoveryOptions) {
    this.#options = options;
  }

  setEnabled(enabled: boolean): void {
    if (enabled && !this.#timer && !this.#closed) {
      this.#timer = setInterval(() => void this.#check(), NETWORK_CHECK_MS).unref();
      this.#connections = null;
      this.#probeSoon("enabled");
    } else if (!enabled && this.#timer) {
      clearInterval(this.#timer);
      this.#timer = null;
    }
  }

  /** Schedules a discovery. Call when the known cameras may be outdated, such as after the computer has slept. */
  resume(): void {
    this.#probeSoon("resume");
  }

  /** Takes note of a probe that the user asked for, so that the monitor does not repeat it needlessly. */
  recordProbe(report: WifiCoreProbeReport): void {
    // The user expects a microscope now. Otherwise every request would delay the next retry.
    this.#retryMs = FIRST_RETRY_MS;
    this.#record(report);
  }

  diagnostics() {
    return {
      enabled: this.#timer !== null,
      wirelessNetworks: this.#connections?.size ?? null,
      lastProbe: this.#lastProbe,
      lastError: this.#lastError,
    };
  }

  close(): void {
    this.#closed = true;
    this.setEnabled(false);
  }

  #record({ cameras, failures }: WifiCoreProbeReport): void {
    this.#lastProbe = { at: Date.now(), cameras: cameras.length, failures: failures.length };
    if (failures.length > 0) this.#retryLater();
    else this.#due = null;
  }

  get #probedNetworks(): number {
    return this.#lastProbe ? this.#lastProbe.cameras + this.#lastProbe.failures : 0;
  }

  #probeSoon(reason: Reason): void {
    this.#due = { reason, at: 0 };
    this.#retryMs = FIRST_RETRY_MS;
  }

  #retryLater(): void {
    this.#due = { reason: "retry", at: performance.now() + this.#retryMs };
    this.#retryMs = Math.min(LAST_RETRY_MS, 2 * this.#retryMs);
  }

  async #check(): Promise<void> {
    if (this.#checking) return;
    this.#checking = true;
    try {
      const isFirst = this.#connections === null;
      const changed = await this.#changedNetworks();
      if (changed.length > 0) this.#probeSoon("network-change");
      // More networks than the recorded probe has contacted: one has been joined since.
      if (isFirst && this.#connections!.size > this.#probedNetworks) this.#probeSoon("enabled");
      const due = this.#due;
      if (!this.#timer || !due || performance.now() < due.at) return;
      this.#due = null;
      const report = await this.#options.probe(due.reason, changed);
      if (report) this.#record(report);
      this.#lastError = null;
    } catch (error) {
      this.#lastError = (error as Error).message;
      this.#retryLater();
    } finally {
      this.#checking = false;
    }
  }

  async #changedNetworks(): Promise<string[]> {
    const networks = await this.#options.networks();
    const now = new Map(networks.map(({ id, address, gateway }) => [id, `${address} ${gateway}`]));
    const before = this.#connections ?? now;
    this.#connections = now;
    return [...new Set([...before.keys(), ...now.keys()])].filter((id) => before.get(id) !== now.get(id));
  }
}
