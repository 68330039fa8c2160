/**
 * The longest time that a test waits for an expected result. It is long, because browsers and agent runtimes start
 * slowly when all cores are busy.
 */
export const PATIENCE_MS = 90_000;
