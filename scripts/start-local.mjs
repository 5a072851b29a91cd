// npm run start:local: like npm start, but also installs what local mode needs and uses its configuration.
import { join } from "node:path";
import { installAndBuild } from "./install-and-build.mjs";
import { root } from "./prepare.mjs";

await installAndBuild("localMode");
process.env.ORBELLE_CONFIG_PATH = join(root, "resources/local/config.json");
await import("../dist/main.js");
