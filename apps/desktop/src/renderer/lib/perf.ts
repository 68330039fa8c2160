/*
 * Keeps one running measurement and a short history of finished ones in module variables, so all
 * callers share them. A start opens the measurement, marks add intermediate times to it, and an
 * end moves it into the history, from which the statistics are computed. Until
 * `initRendererPerf(true)` has run, start, mark and end do nothing.
 */
import { createLog } from './logger.ts';

// Measures how long a session switch takes, from the click in the list until the chat is drawn. Works only in
// development builds.

export interface SessionSwitchMetric {
  sessionId: string;
  startTime: number;
  marks: { name: string; elapsed: number }[];
  endTime: number;
  duration: number;
}

const MAX_RECENT_METRICS = 50;
const log = createLog('perf');

let isEnabled = false;
/**
 * Undefined while no switch is being measured. Marks and ends for any other session id are
 * ignored.
 */
let pending: Omit<SessionSwitchMetric, 'endTime' | 'duration'> | undefined;
let recent: SessionSwitchMetric[] = [];

export function initRendererPerf(isDebug: boolean): void {
  isEnabled = isDebug;
  if (isDebug) log.info('Renderer performance tracking enabled');
}

export const rendererPerf = {
  init: initRendererPerf,
  isEnabled: () => isEnabled,

  /** Starts a measurement. An earlier one that has not ended is discarded. */
  startSessionSwitch(sessionId: string): void {
    if (!isEnabled) return;
    pending = { sessionId, startTime: performance.now(), marks: [] };
    logMark(sessionId, 'session-list.tap', 0);
  },

  markSessionSwitch(sessionId: string, name: string): void {
    if (!isEnabled || pending?.sessionId !== sessionId) return;
    const elapsed = performance.now() - pending.startTime;
    pending.marks.push({ name, elapsed });
    logMark(sessionId, name, elapsed);
  },

  endSessionSwitch(sessionId: string): number | null {
    if (!isEnabled || pending?.sessionId !== sessionId) return null;
    const endTime = performance.now();
    const duration = endTime - pending.startTime;
    // The `session-list.tap` line is only logged, not stored in `marks`, so it does not appear in
    // this summary.
    const marks = pending.marks.map(({ name, elapsed }) => `${name}:${Math.round(elapsed)}ms`).join(' → ');
    // Appends first and then keeps the last 50, so the oldest entry is dropped when a 51st
    // arrives.
    recent = [...recent, { ...pending, endTime, duration }].slice(-MAX_RECENT_METRICS);
    pending = undefined;
    log.info(`Session switch complete: ${duration.toFixed(1)}ms${marks && ` (${marks})`}`);
    return duration;
  },

  getRecentMetrics: () => [...recent],

  getStats() {
    const durations = recent.map(({ duration }) => duration).toSorted((a, b) => a - b);
    const count = durations.length;
    // Must come before the average, because `reduce` without a start value throws on an empty
    // array.
    if (count === 0) return null;
    // Picks from the sorted durations without interpolating. With 50 entries, 0.95 gives index 47,
    // and 1 gives 50, which is limited to the last index, 49.
    const at = (share: number) => durations[Math.min(count - 1, Math.floor(count * share))] ?? 0;
    const avgMs = durations.reduce((sum, duration) => sum + duration) / count;
    return { count, avgMs, p50Ms: at(0.5), p95Ms: at(0.95), minMs: at(0), maxMs: at(1) };
  },

  clear(): void {
    pending = undefined;
    recent = [];
  },
};

function logMark(sessionId: string, name: string, elapsed: number): void {
  log.info(`${sessionId.slice(0, 8)}... ${name}: ${elapsed.toFixed(1)}ms`);
}
