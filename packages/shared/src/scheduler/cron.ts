import { createLogger } from '../utils/index.ts';
import { parseCron } from './cron-expression.ts';

export const MINUTE_MS = 60_000;

const log = createLogger('cron-matcher');

export function startOfMinute(time: number): number {
  return Math.floor(time / MINUTE_MS) * MINUTE_MS;
}

/** Whether the expression fires in the minute that contains `time`. False if the expression is invalid. */
export function matchesCron(expression: string, timezone?: string, time = Date.now()): boolean {
  try {
    const minute = startOfMinute(time);
    // Does not use the `match` function of the library, because it is wrong when the clocks change. In spring it never
    // finds half past two, and in autumn it finds it twice.
    const next = parseCron(expression, timezone).nextRun(new Date(minute - 1000));
    const matches = next !== null && startOfMinute(next.getTime()) === minute;
    log.debug(`"${expression}" (${timezone || 'default'}) at`, new Date(minute), 'fires next at', next, matches);
    return matches;
  } catch (error) {
    log.error(`Cannot read "${expression}":`, error);
    return false;
  }
}
