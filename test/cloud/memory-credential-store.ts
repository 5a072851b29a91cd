import type { CredentialStore } from "../../src/main/cloud/credential-store.ts";

/** For tests in one process, and for the failures that a real keyring cannot be made to produce. */
export class MemoryCredentialStore implements CredentialStore {
  readonly #services = new Map<string, Map<string, string>>();
  /** Calls that reject: "list", or an operation with its account, such as "delete eva@clinic.test". */
  failing: RegExp | null = null;

  async list(service: string) {
    return [...this.#entries("list", service)].map(([account, password]) => ({ account, password }));
  }

  async get(service: string, account: string) {
    return this.#entries(`get ${account}`, service).get(account) ?? null;
  }

  async set(service: string, account: string, password: string) {
    this.#entries(`set ${account}`, service).set(account, password);
  }

  async delete(service: string, account: string) {
    return this.#entries(`delete ${account}`, service).delete(account);
  }

  #entries(call: string, service: string): Map<string, string> {
    if (this.failing?.test(call)) throw new Error("The keyring is locked");
    const entries = this.#services.get(service) ?? new Map();
    this.#services.set(service, entries);
    return entries;
  }
}
