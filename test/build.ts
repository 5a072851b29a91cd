import { buildAll } from "../scripts/build.mjs";

export default buildAll;
