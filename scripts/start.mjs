// npm start: installs missing dependencies, then runs the program in this process.
import { build, install } from "./prepare.mjs";

install();
await build();
await import("../dist/main.js");
