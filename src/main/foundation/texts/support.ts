import { DEPLOYMENT } from "../configuration/deployment.ts";

export const { supportAddress } = DEPLOYMENT;
/** The only markup in the texts. */
export const supportLink = `<a href="mailto:${supportAddress}">${supportAddress}</a>`;
