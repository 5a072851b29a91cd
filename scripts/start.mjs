// npm start: brings what is missing, then runs the program in this process.
import { build, install } from "./prepare.mjs";

install();
await build();
await import("../dist/main.js");
