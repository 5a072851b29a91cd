// npm run start:local: like npm start, but also installs PostgreSQL and uses the local-mode configuration.
import { join } from "node:path";
import { build, install, root } from "./prepare.mjs";

install("localMode");
await build();
process.env.ORBELLE_CONFIG_PATH = join(root, "resources/local/config.json");
await import("../dist/main.js");
