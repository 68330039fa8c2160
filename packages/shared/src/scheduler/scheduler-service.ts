import { createLogger } from '../utils/index.ts';
import { MINUTE_MS, startOfMinute } from './cron.ts';

export interface Tick {
  /** In ISO 8601 format and UTC. */
  timestamp: string;
  /** In the format "HH:MM" and local time. */
  localTime: string;
}

/**
 * If the clock is set back by at most this much, the repeated minutes do not tick again. A larger step means that the
 * clock was probably wrong before, so all minutes tick.
 */
const LONGEST_STEP_BACK_MS = 3 * 60 * MINUTE_MS;

const log = createLogger('scheduler');

/** Ticks once at the beginning of every minute. Minutes during which the computer sleeps are skipped. */
export class SchedulerService {
  readonly #onTick: (tick: Tick) => unknown;
  #timer?: NodeJS.Timeout;
  #lastMinute = 0;

  constructor(onTick: (tick: Tick) => unknown) {
    this.#onTick = onTick;
  }

  /** Starts the timer. The first tick is at the beginning of the next minute. */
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

  /**
   * A timer may fire early, late, or after the clock was changed. So this first checks whether the current minute has
   * already had its tick.
   */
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
