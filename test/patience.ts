/**
 * How long a test waits for one state. The limit only ends what hangs: on a heavily loaded machine, a healthy first
 * start in local mode takes over a minute.
 */
export const PATIENCE_MS = 180_000;
