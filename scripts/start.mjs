// npm start: installs missing dependencies, then runs the program in this process.
import { buildIfChanged } from "./build-if-changed.mjs";
import { install } from "./prepare.mjs";

await install();
await buildIfChanged();
await import("../dist/main.js");
