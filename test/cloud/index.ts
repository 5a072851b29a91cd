// A whole cloud on 127.0.0.1, and the program on a computer that reaches it.

import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import type { RequestListener } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { CLOUD_KEYCHAIN_SERVICE_NAME, OrbelleCloudService } from "../../src/main/cloud/cloud-service.ts";
import { PATIENCE_MS } from "../patience.ts";
import { MAIN, type Program, type ProgramOptions, startProgram } from "../program.ts";
import { startCloudApi } from "./api.ts";
import { type Computer, startComputer } from "./computer.ts";
import { startFaultProxy } from "./fault-proxy.ts";
import { DOMAIN, startGateway } from "./gateway.ts";
import { authorize, CLIENT_ID, startIdentityProvider, type TestUser, USERS } from "./identity-provider.ts";
import { MemoryCredentialStore } from "./memory-credential-store.ts";
import { webAppHandler } from "./web-app.ts";

export { type TestUser, USERS };

const API_HOST = `api.${DOMAIN}`;
export const WEB_HOST = `app.${DOMAIN}`;
const LOGIN_HOST = `login.${DOMAIN}`;

export const CLOUD_CONFIG = {
  apiURL: `https://${API_HOST}/`,
  webApplicationURL: `https://${WEB_HOST}/`,
  auth0Domain: LOGIN_HOST,
  auth0ClientId: CLIENT_ID,
  auth0RedirectUri: `https://${WEB_HOST}/desktop-auth-callback`,
  localMode: false,
  useLocalLogin: false,
};

export interface CloudProgramOptions extends Omit<ProgramOptions, "home"> {
  /** Stores this user's session in the keyring before the program starts. */
  signedInAs?: TestUser;
}

export interface CloudProgram extends Program {
  computer: Computer;
  /** Completes the sign-in that the program opens in the system browser, and delivers the deep link. */
  signInThroughBrowser(user: TestUser): Promise<void>;
  /** Ends the program and starts it again on the same computer. `env` overrides variables for the new run. */
  restart(env?: NodeJS.ProcessEnv): Promise<CloudProgram>;
}

export type TestCloud = Awaited<ReturnType<typeof startTestCloud>>;

export async function startTestCloud({ docxRendererUrl }: { docxRendererUrl?: string } = {}) {
  const issuer = `https://${LOGIN_HOST}/`;
  const identityProvider = await startIdentityProvider(issuer, CLOUD_CONFIG.auth0RedirectUri);
  const { jwksUri, tokenFor } = identityProvider;
  const api = await startCloudApi({
    issuer,
    audience: CLIENT_ID,
    jwksUri,
    publicUrl: CLOUD_CONFIG.apiURL,
    docxRendererUrl,
  });
  const faults = await startFaultProxy(api.port);
  const sites: Record<string, RequestListener> = {
    [API_HOST]: faults.handler,
    [WEB_HOST]: webAppHandler(faults.url),
    [LOGIN_HOST]: identityProvider.handler,
  };
  const gateway = await startGateway(sites);
  const storageDir = await mkdtemp(join(tmpdir(), "vistrel-clients-"));
  const running = new Set<CloudProgram>();

  async function launch(computer: Computer, options: ProgramOptions): Promise<CloudProgram> {
    const program = await startProgram({
      ...options,
      home: computer.home,
      config: { ...CLOUD_CONFIG, ...options.config },
      env: { ...computer.env, ...options.env },
    }).catch(async (error) => {
      await computer.stop();
      throw error;
    });
    const used = new Set(await computer.opened());

    async function nextAuthorizeUrl(): Promise<string> {
      for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await wait(50)) {
        const url = (await computer.opened()).findLast((url) => url.startsWith(`${issuer}authorize`));
        if (!url || used.has(url)) continue;
        used.add(url);
        return url;
      }
      throw new Error("The program did not open a sign-in in the browser");
    }

    const cloudProgram: CloudProgram = {
      ...program,
      computer,
      async signInThroughBrowser(user) {
        const { search } = await authorize(gateway.fetch, await nextAuthorizeUrl(), user);
        const deepLink = `orbelle://auth/callback${search}`;
        await once(
          spawn(process.execPath, [MAIN, deepLink], { cwd: program.home, env: program.env }),
          "exit",
        );
      },
      async restart(env) {
        running.delete(cloudProgram);
        await program.stop();
        return launch(computer, { ...options, dialogs: [], env: { ...options.env, ...env } });
      },
      async stop() {
        if (!running.delete(cloudProgram)) return;
        await program.stop();
        await computer.stop();
      },
    };
    running.add(cloudProgram);
    return cloudProgram;
  }

  return {
    api,
    /** Sees every request to the API, also those of the web application. */
    faults,
    gateway,
    /** The handlers of the hosts under orbelle.test. A test can add or replace one. */
    sites,
    tokenFor,

    /** A cloud client in the test's own process, signed in as the user, to arrange and inspect records. */
    async client(user: TestUser, apiURL = faults.url): Promise<OrbelleCloudService> {
      const options = { storageDir, appVersion: "test", credentialStore: new MemoryCredentialStore() };
      const client = new OrbelleCloudService({ ...CLOUD_CONFIG, apiURL }, options);
      await client.acceptLocalSessionToken(tokenFor(user));
      return client;
    },

    /** Starts the program on a new computer. */
    async startProgram({ signedInAs, ...options }: CloudProgramOptions = {}): Promise<CloudProgram> {
      const computer = await startComputer(gateway);
      if (signedInAs) {
        const user = { sub: signedInAs, ...USERS[signedInAs] };
        const credential = JSON.stringify({ token: tokenFor(signedInAs), user });
        await computer.keyring.set(CLOUD_KEYCHAIN_SERVICE_NAME, user.email, credential);
      }
      return launch(computer, options);
    },

    /** Also stops the programs that still run. */
    async stop(): Promise<void> {
      await Promise.all([...running].map((program) => program.stop()));
      await Promise.all([gateway, faults, api, identityProvider].map((server) => server.stop()));
      await rm(storageDir, { recursive: true, force: true });
    },
  };
}
