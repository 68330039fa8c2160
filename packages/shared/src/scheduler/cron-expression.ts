import { Cron } from 'croner';

/**
 * Parses an expression with minute, hour, day, month and weekday. Throws if it is invalid. An invalid time zone throws
 * only when `nextRun` is called.
 */
export function parseCron(expression: string, timezone?: string): Cron {
  return new Cron(expression, { mode: '5-part', timezone: timezone || undefined });
}

export function isReadableCron(expression: string, timezone?: string): boolean {
  try {
    parseCron(expression, timezone).nextRun();
    return true;
  } catch {
    return false;
  }
}
