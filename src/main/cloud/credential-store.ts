/** The operating system's store for secrets. Every call rejects when the system has none. */
export interface CredentialStore {
  list(service: string): Promise<{ account: string; password: string }[]>;
  get(service: string, account: string): Promise<string | null>;
  set(service: string, account: string, password: string): Promise<void>;
  /** Resolves to false when there was no such entry. */
  delete(service: string, account: string): Promise<boolean>;
}

/** Loaded on first use, so that the program also starts where the native addon does not load. */
const keyring = () => import("@napi-rs/keyring");

async function entry(service: string, account: string) {
  const { AsyncEntry } = await keyring();
  // Without this option Linux falls back to the kernel keyring, which cannot be listed and is lost on reboot.
  return new AsyncEntry(service, account, { linux: { store: "secret-service" } });
}

export const systemCredentialStore: CredentialStore = {
  list: async (service) => (await keyring()).findCredentialsAsync(service),
  get: async (service, account) => (await entry(service, account)).getPassword(),
  set: async (service, account, password) => (await entry(service, account)).setPassword(password),
  delete: async (service, account) => (await entry(service, account)).deleteCredential(),
};
