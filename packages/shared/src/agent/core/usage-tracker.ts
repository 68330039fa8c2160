import type { AgentEvent, ContextUsage, TurnUsage } from '@zorva-agent/core';
import { createLogger } from '../../utils/index.ts';

const log = createLogger('agent');

interface UsageTrackerOptions {
  contextWindow?: number;
  onUsageUpdate?: (update: UsageUpdate) => void;
}

/** The tokens of the latest model call. */
export interface MessageUsage {
  /** The size of the context, including cached tokens. */
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  timestamp: number;
}

/** The tokens of all turns since the agent was created or its conversation was cleared. */
export interface SessionUsage {
  totalInputTokens: number;
  totalOutputTokens: number;
  totalCacheReadTokens: number;
  totalCacheCreationTokens: number;
  messageCount: number;
  startedAt: number;
}

export interface UsageUpdate extends ContextUsage {
  /** The share of all input tokens that came from the cache, from 0 to 1. */
  cacheHitRate: number;
}

const FILLING_PERCENT = 80;
const CRITICAL_PERCENT = 95;

export class UsageTracker {
  readonly #options: UsageTrackerOptions;
  #contextWindow: number | undefined;
  #session = nothingUsed();
  #lastMessage: MessageUsage | null = null;
  /** The output tokens of all model calls since the latest turn ended. */
  #turnOutputTokens = 0;

  constructor(options: UsageTrackerOptions = {}) {
    this.#options = options;
    this.#contextWindow = options.contextWindow;
  }

  /**
   * Counts the tokens in an event. Returns the event, and adds the turn's usage to a "complete" event that has none.
   */
  count(event: AgentEvent): AgentEvent {
    if (event.type !== 'usage_update' && event.type !== 'complete') return event;
    const contextWindow = event.usage?.contextWindow;
    if (contextWindow && contextWindow !== this.#contextWindow) this.setContextWindow(contextWindow);
    if (event.type === 'complete') {
      const usage = event.usage ?? this.getTurnUsage();
      this.recordTurnComplete(usage);
      return { ...event, usage };
    }
    const { inputTokens, cacheReadTokens = 0, cacheCreationTokens = 0 } = event.usage;
    this.recordMessageUsage({ ...event.usage, inputTokens: inputTokens - cacheReadTokens - cacheCreationTokens });
    return event;
  }

  /** `inputTokens` excludes the tokens that were read from or written to the cache. */
  recordMessageUsage({
    inputTokens,
    outputTokens = 0,
    cacheReadTokens = 0,
    cacheCreationTokens = 0,
  }: Pick<MessageUsage, 'inputTokens'> & Partial<Omit<MessageUsage, 'timestamp'>>): void {
    const input = inputTokens + cacheReadTokens + cacheCreationTokens;
    this.#lastMessage = {
      inputTokens: input,
      outputTokens,
      cacheReadTokens,
      cacheCreationTokens,
      timestamp: Date.now(),
    };
    this.#turnOutputTokens += outputTokens;
    log.debug(`Message usage: ${input} input, ${outputTokens} output, ${cacheReadTokens} cache read`);
    this.#options.onUsageUpdate?.(this.buildUsageUpdate());
  }

  recordTurnComplete(usage: Omit<TurnUsage, 'costUsd' | 'contextWindow'> | null = this.#lastMessage): void {
    if (usage) {
      this.#session.totalInputTokens += usage.inputTokens;
      this.#session.totalOutputTokens += usage.outputTokens;
      this.#session.totalCacheReadTokens += usage.cacheReadTokens ?? 0;
      this.#session.totalCacheCreationTokens += usage.cacheCreationTokens ?? 0;
      this.#session.messageCount += 1;
    }
    this.#turnOutputTokens = 0;
    const { messageCount, totalInputTokens } = this.#session;
    log.debug(`Turn complete: ${messageCount} messages, ${totalInputTokens} total input`);
  }

  setContextWindow(contextWindow: number): void {
    this.#contextWindow = contextWindow;
    log.debug(`Context window set: ${contextWindow}`);
  }

  getContextWindow(): number | undefined {
    return this.#contextWindow;
  }

  getLastMessageUsage(): MessageUsage | null {
    return this.#lastMessage && { ...this.#lastMessage };
  }

  getSessionUsage(): SessionUsage {
    return { ...this.#session };
  }

  /** Returns the running turn's usage so far: the input of the latest call, and the output of all calls. */
  getTurnUsage(): TurnUsage | undefined {
    if (!this.#lastMessage) return undefined;
    const { inputTokens, cacheReadTokens, cacheCreationTokens } = this.#lastMessage;
    const contextWindow = this.#contextWindow;
    return { inputTokens, outputTokens: this.#turnOutputTokens, cacheReadTokens, cacheCreationTokens, contextWindow };
  }

  getCurrentInputTokens(): number {
    return this.#lastMessage?.inputTokens ?? 0;
  }

  getCacheHitRate(): number {
    const { totalInputTokens, totalCacheReadTokens } = this.#session;
    return totalInputTokens === 0 ? 0 : totalCacheReadTokens / totalInputTokens;
  }

  getContextUsagePercent(): number | undefined {
    if (!this.#contextWindow || !this.#lastMessage) return undefined;
    return (this.#lastMessage.inputTokens / this.#contextWindow) * 100;
  }

  isContextFilling(): boolean {
    return (this.getContextUsagePercent() ?? 0) > FILLING_PERCENT;
  }

  isContextCritical(): boolean {
    return (this.getContextUsagePercent() ?? 0) > CRITICAL_PERCENT;
  }

  reset(): void {
    this.#session = nothingUsed();
    this.#lastMessage = null;
    this.#turnOutputTokens = 0;
    log.debug('Usage tracker reset');
  }

  buildUsageUpdate(): UsageUpdate {
    const inputTokens = this.getCurrentInputTokens();
    return { inputTokens, contextWindow: this.#contextWindow, cacheHitRate: this.getCacheHitRate() };
  }
}

export function createUsageTracker(options?: UsageTrackerOptions): UsageTracker {
  return new UsageTracker(options);
}

function nothingUsed(): SessionUsage {
  return {
    totalInputTokens: 0,
    totalOutputTokens: 0,
    totalCacheReadTokens: 0,
    totalCacheCreationTokens: 0,
    messageCount: 0,
    startedAt: Date.now(),
  };
}
