// npm run start:local: like npm start, but also installs what local mode needs and uses its configuration.
import { join } from "node:path";
import { buildIfChanged } from "./build-if-changed.mjs";
import { install, root } from "./prepare.mjs";

await install("localMode");
await buildIfChanged();
process.env.ORBELLE_CONFIG_PATH = join(root, "resources/local/config.json");
await import("../dist/main.js");
