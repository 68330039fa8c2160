import { type AgentEvent, type TypedError, WORK_EVENTS } from '@zorva-agent/core';
import { getProviderPatience } from '../core/provider-patience.ts';
import { canAutoRetry } from '../errors/index.ts';
import { PROVIDER_AWAITED } from './events/base-event-adapter.ts';

/** How many outages a turn survives between two successful tool calls. */
const MOST_OUTAGES = 5;

/** Decides whether a turn is resumed after a failure, because each runtime repeats only some requests by itself. */
export class Outage {
  /** When the first failure of the present outage was reported. Independent of the clock, which can jump after a sleep. */
  #start: number | undefined;
  /** Counted because each answer costs money, and a connection may break off all of them. */
  #outages = 0;

  hear(event: AgentEvent): void {
    if (event === PROVIDER_AWAITED) this.#noteFailure();
    if (WORK_EVENTS.includes(event.type)) this.#start = undefined;
    if (event.type === 'tool_result' && !event.isError) this.#outages = 0;
  }

  /** Returns how long to wait before the turn is resumed. Returns undefined if the turn ends with this failure. */
  getPauseAfter(error: TypedError): number | undefined {
    const leftMs = this.#noteFailure() + getProviderPatience() - performance.now();
    const mayContinue = leftMs > 0 && this.#outages <= MOST_OUTAGES && canAutoRetry(error);
    return mayContinue ? Math.min(error.retryDelayMs, leftMs) : undefined;
  }

  /** Returns when the present outage began. */
  #noteFailure(): number {
    if (this.#start === undefined) this.#outages++;
    return (this.#start ??= performance.now());
  }
}
