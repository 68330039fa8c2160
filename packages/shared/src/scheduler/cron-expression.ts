import { Cron } from 'croner';

/** Reads minute, hour, day, month and weekday. Fails when the expression makes no sense; `nextRun` does for a time zone. */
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
