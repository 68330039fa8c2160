import type { ContextUsage } from '@zorva-agent/core';

/** The tokens of one model call, as its provider counts them: `inputTokens` without what the cache has to do with. */
export interface MessageUsage {
  inputTokens: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
}

export interface UsageUpdate extends ContextUsage {
  /** The part of all input so far that came from the provider's cache, from 0 to 1. */
  cacheHitRate: number;
}

export interface UsageTrackerOptions {
  contextWindow?: number;
  onUsageUpdate?: (update: UsageUpdate) => void;
}

/** Tells after each model call how full the model's context is. */
export class UsageTracker {
  readonly #onUsageUpdate: UsageTrackerOptions['onUsageUpdate'];
  #contextWindow: number | undefined;
  #totalInput = 0;
  #totalCacheReads = 0;

  constructor({ contextWindow, onUsageUpdate }: UsageTrackerOptions = {}) {
    this.#contextWindow = contextWindow;
    this.#onUsageUpdate = onUsageUpdate;
  }

  recordMessageUsage({ inputTokens, cacheReadTokens = 0, cacheCreationTokens = 0 }: MessageUsage): void {
    const contextSize = inputTokens + cacheReadTokens + cacheCreationTokens;
    this.#totalInput += contextSize;
    this.#totalCacheReads += cacheReadTokens;
    this.#onUsageUpdate?.({
      inputTokens: contextSize,
      contextWindow: this.#contextWindow,
      cacheHitRate: this.#totalInput > 0 ? this.#totalCacheReads / this.#totalInput : 0,
    });
  }

  setContextWindow(tokens: number): void {
    this.#contextWindow = tokens;
  }

  /** For a conversation that begins anew. */
  reset(): void {
    this.#totalInput = 0;
    this.#totalCacheReads = 0;
  }
}
