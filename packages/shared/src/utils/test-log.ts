import { enableDebug, redirectLog, type LogLevel } from './debug.ts';

/** For tests: returns a list that collects the arguments of each later log call at this level. */
export function recordLog(level: LogLevel): unknown[][] {
  const calls: unknown[][] = [];
  enableDebug();
  redirectLog((record) => {
    if (record.level === level) calls.push(record.values);
  });
  return calls;
}
