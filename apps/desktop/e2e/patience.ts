/** How long a test waits for what is to come. Generous: browsers and agent runtimes start slowly when all cores are busy. */
export const PATIENCE_MS = 90_000;
