/*
 * Exercises the loading and saving of the configuration with real files in a temporary tree. The
 * home folder, the working directory and the application folder all lie under one root, so a test
 * chooses a configuration source by the path it passes to the write helper. The arguments, the
 * environment and the embedded text belong to the whole process, so they are set back around each
 * test; otherwise one test's source would leak into the next.
 */
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { loadAppConfig, resolveUserConfigPath, saveUserLocalStorageDataDir } from "./app-config.ts";
import { DEPLOYMENT } from "./deployment.ts";
import { EMBEDDED_TEXTS } from "./embedded-local-config.ts";

let root: string;
let app: Parameters<typeof loadAppConfig>[0];

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "config-"));
  vi.stubEnv("HOME", join(root, "home"));
  vi.stubEnv("ORBELLE_CONFIG_PATH", "");
  // Relative paths resolve against this value, and the folder need not exist until a test writes
  // into it.
  vi.spyOn(process, "cwd").mockReturnValue(join(root, "work"));
  // Keeps the executable and the script and drops the test runner's own arguments, so that tests
  // can push theirs at the end.
  process.argv.length = 2;
  app = {
    installed: false,
    executablePath: join(root, "bin/vistrel"),
    folders: { application: join(root, "parent/app") },
  };
});
afterEach(() => {
  EMBEDDED_TEXTS.appConfig = "";
  process.argv.length = 2;
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(root, { recursive: true });
});

/**
 * Strings are written as they are, which lets a test store damaged JSON; other values are
 * serialised. Returns the absolute path.
 */
function write(path: string, content: unknown): string {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
  return file;
}

test("without any file, every field has its default", () => {
  const config = loadAppConfig(app);
  expect(config).toMatchObject({ localMode: false, localPostgresUser: "vistrel", localApiArgs: [] });
  expect(config.apiURL).toBe(DEPLOYMENT.apiURL);
  expect(config.auth0RedirectUri).toBe(`${DEPLOYMENT.webApplicationURL}desktop-auth-callback`);
  // Adding or removing a configuration field means changing this count.
  expect(Object.keys(config)).toHaveLength(22);
});

test("the default URLs use reserved domains", () => {
  for (const address of [
    DEPLOYMENT.apiURL,
    DEPLOYMENT.webApplicationURL,
    `https://${DEPLOYMENT.auth0Domain}`,
  ]) {
    // These top-level domains are reserved and cannot be registered, so the default addresses
    // never belong to a real host.
    expect(new URL(address).hostname).toMatch(/\.(example|invalid)$/);
  }
});

test("later files win key by key", () => {
  // A damaged file in the working directory is skipped, whereas one named by an argument makes
  // loading throw, as a later test shows.
  write("work/config.json", "{ damaged");
  write("parent/app/config.json", {
    apiURL: "HTTPS://one.example:443/api",
    auth0Domain: "one",
    localPostgresUser: "one",
  });
  write("bin/config.json", { auth0ClientId: "never read" });
  write("home/.vistrel/config.json", {
    auth0Domain: "two",
    localPostgresUser: null,
    localStorageDataDir: "/two",
  });
  const explicit = write("explicit.json", {
    apiURL: "",
    localStorageDataDir: "/three",
    useLocalLogin: "true",
  });
  process.argv.push("--verbose", `--config=${write("other.json", { auth0Domain: "other" })}`);

  // The application folder's address comes back normalised: lower-case scheme, no default port, a
  // slash at the end.
  expect(loadAppConfig(app)).toMatchObject({ apiURL: "https://one.example/api/", auth0Domain: "other" });
  // The variable takes the place of the --config argument: the domain is now "two" from the user's
  // file, not "other". The null there leaves "one" in force, the user's storage folder beats the
  // "/three" of the explicit file, and the string "true" does not count as a boolean.
  vi.stubEnv("ORBELLE_CONFIG_PATH", explicit);
  expect(loadAppConfig(app)).toMatchObject({
    // An empty string overrides the earlier file and then selects the default.
    apiURL: DEPLOYMENT.apiURL,
    auth0Domain: "two",
    auth0ClientId: DEPLOYMENT.auth0ClientId,
    localPostgresUser: "one",
    localStorageDataDir: "/two",
    useLocalLogin: false,
  });
});

test("no file above the checkout is read, not even when the program is started there", () => {
  write("parent/app/package.json", {});
  write("parent/config.json", { localApiExecutablePath: "/planted" });
  expect(loadAppConfig(app).localApiExecutablePath).toBe("");
  // The planted file is now the config.json of the working directory, a place that is read in
  // other tests.
  vi.spyOn(process, "cwd").mockReturnValue(join(root, "parent"));
  expect(loadAppConfig(app).localApiExecutablePath).toBe("");
});

/** Only root can give a file away. For another user, the process pretends to be somebody else. */
function giveAway(path: string) {
  if (process.getuid!() === 0) chownSync(path, 4242, 4242);
  else vi.spyOn(process, "getuid").mockReturnValue(4242);
}

test.each<[string, (folder: string, file: string) => void]>([
  ["its folder belongs to another user", (folder) => giveAway(folder)],
  ["its folder is writable by others", (folder) => chmodSync(folder, 0o1777)],
  ["the file belongs to another user", (_, file) => giveAway(file)],
  ["the file is writable by others", (_, file) => chmodSync(file, 0o666)],
  [
    "the file is a link into a folder that is writable by others",
    (_, file) => {
      // The target holds the same value as the file it replaces, so following the link without
      // checking the target's folder would still give "/planted".
      const target = write("shared/config.json", { localApiExecutablePath: "/planted" });
      chmodSync(dirname(target), 0o777);
      rmSync(file);
      symlinkSync(target, file);
    },
  ],
])("the working folder's configuration is ignored if %s", (_, open) => {
  const file = write("work/config.json", { localApiExecutablePath: "/planted" });
  // Proves that the file is read while its permissions are strict, so the empty result below can
  // only come from the change.
  expect(loadAppConfig(app).localApiExecutablePath).toBe("/planted");
  open(dirname(file), file);
  expect(loadAppConfig(app).localApiExecutablePath).toBe("");
});

test("the configuration in a checkout that colleagues share is read", () => {
  const file = write("parent/app/config.json", { auth0Domain: "shared" });
  // The modes are set explicitly because the umask may clear these bits on creation. In the
  // working folder they would rule the file out; in the application folder they do not.
  chmodSync(dirname(file), 0o777);
  chmodSync(file, 0o666);
  expect(loadAppConfig(app).auth0Domain).toBe("shared");
});

test.each([
  [["--config"], undefined],
  [["--config="], undefined],
  [["--config-path", "missing.json"], "Configured app config file does not exist: "],
  [["--config", "list.json"], "Configured app config file must be a JSON object: "],
  [["--config", "damaged.json"], "JSON"],
  [["--config", "runtime.json"], "Unsupported localApiRuntime 'docker'. Expected 'jlink' or 'native-image'."],
])("%j", (args, message) => {
  // The arguments name these files relatively, so they are found through the mocked working
  // directory. An array is refused although it is valid JSON, and "Docker" appears in lower case
  // in the message because the value is normalised before it is checked.
  write("work/list.json", []);
  write("work/damaged.json", "{");
  write("work/runtime.json", { localApiRuntime: "Docker" });
  process.argv.push(...args);
  if (message) expect(() => loadAppConfig(app)).toThrow(message);
  else expect(loadAppConfig(app).localMode).toBe(false);
});

// The last two do parse as URLs, with the schemes "localhost:" and "mailto:", so successful
// parsing alone is not enough.
test.each(["not an address", "localhost:8080", "mailto:ana@clinic.example"])(
  "%s is not a valid URL",
  (address) => {
    write("work/config.json", { apiURL: address, webApplicationURL: address });
    const { apiURL, webApplicationURL } = DEPLOYMENT;
    expect(loadAppConfig(app)).toMatchObject({ apiURL, webApplicationURL });
  },
);

// Blank and non-string entries are dropped from a list. A string is read as a JSON array if it is
// one, which protects the comma in "--b,c"; otherwise it is split at commas, so "[--a]" stays a
// single argument.
test.each([
  [["--a", " ", 5], ["--a"]],
  ["--a, --b", ["--a", "--b"]],
  ['["--a", "--b,c"]', ["--a", "--b,c"]],
  ["[--a]", ["[--a]"]],
  [true, []],
])("arguments given as %j", (localApiArgs, expected) => {
  write("work/config.json", { localApiArgs, localApiRuntime: " JLink " });
  expect(loadAppConfig(app)).toMatchObject({ localApiArgs: expected, localApiRuntime: "jlink" });
});

test("an installed copy reads no file but the user's storage folder in local mode", () => {
  app.installed = true;
  write("work/config.json", { auth0Domain: "file" });
  saveUserLocalStorageDataDir("/chosen");
  // The saved folder has no effect yet, because local mode is off.
  expect(loadAppConfig(app)).toMatchObject({ auth0Domain: DEPLOYMENT.auth0Domain, localStorageDataDir: "" });
  EMBEDDED_TEXTS.appConfig = ' {"localMode": true, "localStorageDataDir": "/built-in"} ';
  expect(loadAppConfig(app)).toMatchObject({ localMode: true, localStorageDataDir: "/chosen" });
  // A damaged embedded text stops the start instead of falling back to the defaults.
  EMBEDDED_TEXTS.appConfig = "{,}";
  expect(() => loadAppConfig(app)).toThrow("Invalid embedded app config JSON: ");
});

test("saving the storage folder keeps the rest of the user's file, even a damaged one", () => {
  const path = write("home/.vistrel/config.json", { auth0Domain: "mine" });
  expect(path).toBe(resolveUserConfigPath());
  expect(saveUserLocalStorageDataDir(" data ")).toBe(join(root, "work/data"));
  // Compares the exact text: existing keys stay first, with an indent of two spaces and a final
  // newline.
  expect(readFileSync(path, "utf8")).toBe(
    `${JSON.stringify({ auth0Domain: "mine", localStorageDataDir: join(root, "work/data") }, null, 2)}\n`,
  );
  expect(() => saveUserLocalStorageDataDir(" ")).toThrow("Local storage folder is required");

  // The trailing comma makes this invalid JSON, so its keys cannot be carried over. The new file
  // holds the storage folder alone, and the old text survives unchanged in a copy beside it.
  writeFileSync(path, '{"auth0Domain": "mine",}');
  saveUserLocalStorageDataDir("/chosen");
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ localStorageDataDir: "/chosen" });
  const copy = readdirSync(dirname(path)).find((name) => name.startsWith("config.damaged-"));
  expect(readFileSync(join(dirname(path), copy!), "utf8")).toBe('{"auth0Domain": "mine",}');
});
