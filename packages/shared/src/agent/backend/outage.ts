import type { AgentEvent, TypedError } from '@zorva-agent/core';
import { getProviderPatience } from '../core/provider-patience.ts';
import { canAutoRetry } from '../errors/index.ts';
import { PROVIDER_AWAITED } from './events/base-event-adapter.ts';

/** Decides whether a turn is resumed after a failure, because each runtime repeats only some requests by itself. */
export class Outage {
  /** When the provider's first failure since the latest tool result was reported. */
  #start: number | undefined;

  hear(event: AgentEvent): void {
    if (event === PROVIDER_AWAITED) this.#start ??= Date.now();
    if (event.type === 'tool_result') this.#start = undefined;
  }

  /** Returns how long to wait before the turn is resumed. Returns undefined if the turn ends with this failure. */
  getPauseAfter(error: TypedError): number | undefined {
    this.#start ??= Date.now();
    const leftMs = this.#start + getProviderPatience() - Date.now();
    return leftMs > 0 && canAutoRetry(error) ? Math.min(error.retryDelayMs, leftMs) : undefined;
  }
}
