import { createLogger } from '../utils/index.ts';
import type { AppEvent, EventPayload } from './events.ts';

type Handler = (event: AppEvent, payload: EventPayload) => unknown;

const DEFAULT_RATE_LIMIT = 10;
const SCHEDULER_RATE_LIMIT = 60;
const RATE_WINDOW_MS = 60_000;

const log = createLogger('event-bus');

/** Sends a workspace's events to its handlers, and limits how many are sent per minute. */
export class WorkspaceEventBus {
  readonly #handlers: Handler[];
  readonly #windows = new Map<AppEvent, { count: number; start: number }>();
  #isDisposed = false;

  constructor(handlers: Handler[]) {
    this.#handlers = handlers;
  }

  /** Resolves when every handler has finished. Never rejects. */
  async emit(event: AppEvent, payload: EventPayload): Promise<void> {
    if (this.#isDisposed) return log.warn(`Attempted to emit after disposal: ${event}`);
    if (!this.#count(event)) return;
    log.debug(`Emitting: ${event}`);
    for (const result of await Promise.allSettled(this.#handlers.map(async (handle) => handle(event, payload)))) {
      if (result.status === 'rejected') log.error(`Any-handler error for ${event}:`, result.reason);
    }
  }

  dispose(): void {
    this.#isDisposed = true;
  }

  /** Counts the event. Returns whether it is within its limit. */
  #count(event: AppEvent): boolean {
    const now = performance.now(); // Uses the monotonic clock, because the system time may be set back.
    const last = this.#windows.get(event);
    const { count, start } = last && now - last.start < RATE_WINDOW_MS ? last : { count: 0, start: now };
    const limit = event === 'SchedulerTick' ? SCHEDULER_RATE_LIMIT : DEFAULT_RATE_LIMIT;
    this.#windows.set(event, { count: count + 1, start });
    // Logs only the first dropped event of each minute. Many dropped events are normal if a user labels a hundred
    // sessions in one step.
    if (count === limit) {
      const seconds = Math.round((now - start) / 1000);
      log.warn(`Rate limit: ${event} fired ${count} times in ${seconds}s (limit: ${limit}/min), dropping`);
    }
    return count < limit;
  }
}
