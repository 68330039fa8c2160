import { enableDebug, redirectLog, type LogLevel } from './debug.ts';

/** For tests: what each call on this level logs from now on. */
export function recordLog(level: LogLevel): unknown[][] {
  const calls: unknown[][] = [];
  enableDebug();
  redirectLog((record) => {
    if (record.level === level) calls.push(record.values);
  });
  return calls;
}
