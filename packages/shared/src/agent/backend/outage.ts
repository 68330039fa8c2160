import type { AgentEvent, TypedError } from '@zorva-agent/core';
import { canAutoRetry } from '../errors/index.ts';
import { PROVIDER_AWAITED } from './events/base-event-adapter.ts';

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

/** Decides whether a turn is resumed after a failure, because each runtime repeats only some requests by itself. */
export class Outage {
  /** When the provider's first and latest failure were reported. A tool result between them begins a new outage. */
  #start: number | undefined;
  #latest = 0;

  hear(event: AgentEvent): void {
    if (event === PROVIDER_AWAITED) this.#noteFailure();
    if (event.type === 'tool_result') this.#start = undefined;
  }

  /** Returns how long to wait before the turn is resumed. Returns undefined if the turn ends with this failure. */
  getPauseAfter(error: TypedError): number | undefined {
    const leftMs = this.#noteFailure() + patienceMs - Date.now();
    return leftMs > 0 && canAutoRetry(error) ? Math.min(error.retryDelayMs, leftMs) : undefined;
  }

  /** Returns when the outage began. If the provider has worked for long enough since its last failure, it begins now. */
  #noteFailure(): number {
    const now = Date.now();
    if (this.#start === undefined || now - this.#latest > patienceMs) this.#start = now;
    this.#latest = now;
    return this.#start;
  }
}
