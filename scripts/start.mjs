// npm start: installs missing dependencies, then runs the program in this process.
import { installAndBuild } from "./install-and-build.mjs";

await installAndBuild("program");
await import("../dist/main.js");
