/** Slightly longer than ten seconds, because the pauses of the runtimes vary by a tenth. */
const PATIENCE_MS = 11_000;

let patienceMs = PATIENCE_MS;

/**
 * Sets how long a turn continues while the provider is busy or cannot be reached. Only tests change this, because each
 * failure of the provider would otherwise take that long.
 */
export function setProviderPatience(ms = PATIENCE_MS): void {
  patienceMs = ms;
}

/**
 * Returns how often a runtime has to repeat a failed request until the patience ends. Each of its pauses is twice as
 * long as the one before.
 */
export function countRepetitions(firstPauseMs: number): number {
  return Math.ceil(Math.log2(patienceMs / firstPauseMs + 1));
}

/** Returns the time in milliseconds. */
export function getProviderPatience(): number {
  return patienceMs;
}
