import { createLogger } from '../utils/index.ts';
import { MINUTE_MS, startOfMinute } from './cron.ts';

export interface Tick {
  /** ISO 8601, in UTC. */
  timestamp: string;
  /** "HH:MM", by the local clock. */
  localTime: string;
}

/** A clock that is set back by more was wrong before: its minutes are handled anew. */
const LONGEST_STEP_BACK_MS = 3 * 60 * MINUTE_MS;

const log = createLogger('scheduler');

/** Ticks at each whole minute, once. Minutes that pass while the computer sleeps are not made up for. */
export class SchedulerService {
  readonly #onTick: (tick: Tick) => unknown;
  #timer?: NodeJS.Timeout;
  #lastMinute = 0;

  constructor(onTick: (tick: Tick) => unknown) {
    this.#onTick = onTick;
  }

  /** The first tick is the next minute's. */
  start(): void {
    if (this.#timer) return;
    const now = Date.now();
    this.#lastMinute = startOfMinute(now);
    this.#aim(now);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  #aim(now: number): void {
    this.#timer = setTimeout(() => this.#wake(), startOfMinute(now) + MINUTE_MS - now);
  }

  /** Timers fire early, late, and after the clock was set: only the clock says which minute it is. */
  #wake(): void {
    const now = Date.now();
    const minute = startOfMinute(now);
    this.#aim(now);
    if (minute <= this.#lastMinute && this.#lastMinute - minute <= LONGEST_STEP_BACK_MS) return;
    this.#lastMinute = minute;
    void this.#tick(new Date(now));
  }

  async #tick(time: Date): Promise<void> {
    const tick = { timestamp: time.toISOString(), localTime: time.toTimeString().slice(0, 5) };
    log.debug(`TICK at ${tick.localTime} UTC: ${tick.timestamp}`);
    try {
      await this.#onTick(tick);
      log.debug('TICK callback completed');
    } catch (error) {
      log.error('Tick failed:', error);
    }
  }
}
