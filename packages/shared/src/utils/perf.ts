import { debug, isDebugEnabled } from './debug.ts';

// Measures how long named operations take, to find out why a start or a session is slow.

export interface PerfMetric {
  name: string;
  /** In milliseconds of the monotonic clock. The same holds for the other times in this file. */
  startTime: number;
  endTime: number;
  duration: number;
  marks: PerfMark[];
  metadata?: Record<string, unknown>;
}

interface PerfMark {
  name: string;
  time: number;
  elapsed: number;
}

export interface PerfSpan {
  mark(name: string): void;
  setMetadata(key: string, value: unknown): void;
  elapsed(): number;
  /** Records the measurement and returns its duration. */
  end(): number;
}

export interface PerfStats {
  count: number;
  totalMs: number;
  minMs: number;
  maxMs: number;
  avgMs: number;
  p50Ms: number;
  p95Ms: number;
}

interface PerfConfig {
  enabled: boolean;
  /** Measurements shorter than this are dropped. */
  minDurationMs: number;
  onMetric?: (metric: PerfMetric) => void;
}

const MAX_RECENT_METRICS = 1000;
/** The percentiles are calculated from this many latest durations. */
const PERCENTILE_WINDOW = 100;

let config: PerfConfig = { enabled: false, minDurationMs: 0 };
let recentMetrics: PerfMetric[] = [];
const measured = new Map<string, { stats: PerfStats; latest: number[] }>();

export const perf = {
  start,
  measure,
  measureSync,
  span,
  getStats,
  getRecentMetrics: (): PerfMetric[] => [...recentMetrics],
  clearMetrics,
  formatStatsSummary,
  configure: configurePerfTracking,
  setEnabled: setPerfEnabled,
  isEnabled: isPerfEnabled,
};

export function configurePerfTracking(changes: Partial<PerfConfig>): void {
  config = { ...config, ...changes };
}

export function setPerfEnabled(enabled: boolean): void {
  config.enabled = enabled;
}

export function isPerfEnabled(): boolean {
  return config.enabled || isDebugEnabled();
}

export function start(name: string, metadata?: Record<string, unknown>): () => number {
  return span(name, metadata).end;
}

export async function measure<Result>(
  name: string,
  operation: () => Promise<Result>,
  metadata?: Record<string, unknown>,
): Promise<Result> {
  const end = start(name, metadata);
  try {
    return await operation();
  } finally {
    end();
  }
}

export function measureSync<Result>(name: string, operation: () => Result, metadata?: Record<string, unknown>): Result {
  const end = start(name, metadata);
  try {
    return operation();
  } finally {
    end();
  }
}

export function span(name: string, initialMetadata?: Record<string, unknown>): PerfSpan {
  const startTime = performance.now();
  const marks: PerfMark[] = [];
  const metadata = { ...initialMetadata };
  const elapsed = () => performance.now() - startTime;
  return {
    mark: (name) => {
      const time = performance.now();
      marks.push({ name, time, elapsed: time - startTime });
    },
    setMetadata: (key, value) => void (metadata[key] = value),
    elapsed,
    end: () => {
      const endTime = performance.now();
      const duration = endTime - startTime;
      const hasMetadata = Object.keys(metadata).length > 0;
      record({ name, startTime, endTime, duration, marks, ...(hasMetadata && { metadata }) });
      return duration;
    },
  };
}

export function getStats(): Map<string, PerfStats> {
  return new Map([...measured].map(([name, { stats }]) => [name, { ...stats }]));
}

export function clearMetrics(): void {
  recentMetrics = [];
  measured.clear();
}

export function formatStatsSummary(): string {
  if (measured.size === 0) return 'No performance metrics collected';
  const rule = '─'.repeat(80);
  const row = (name: string, count: string, times: string[]) =>
    name.padEnd(40) + count.padStart(8) + times.map((time) => time.padStart(10)).join('');
  const rows = [...getStats()]
    .sort(([, a], [, b]) => b.totalMs - a.totalMs)
    .map(([name, { count, avgMs, p50Ms, p95Ms }]) =>
      row(
        name,
        String(count),
        [avgMs, p50Ms, p95Ms].map((ms) => `${ms.toFixed(1)}ms`),
      ),
    );
  return ['Performance Summary:', rule, row('Operation', 'Count', ['Avg', 'P50', 'P95']), rule, ...rows, rule].join(
    '\n',
  );
}

function record(metric: PerfMetric): void {
  if (!isPerfEnabled() || metric.duration < config.minDurationMs) return;
  recentMetrics.push(metric);
  if (recentMetrics.length > MAX_RECENT_METRICS) recentMetrics.shift();
  addToStats(metric);
  config.onMetric?.(metric);
  if (isDebugEnabled()) debug(describe(metric));
  else globalThis.process?.stderr.write(`${new Date().toISOString()} ${describe(metric)}\n`);
}

function addToStats({ name, duration }: PerfMetric): void {
  const old = measured.get(name)?.stats;
  const latest = [...(measured.get(name)?.latest ?? []), duration].slice(-PERCENTILE_WINDOW);
  const ascending = latest.toSorted((a, b) => a - b);
  const percentile = (part: number) => ascending[Math.floor(ascending.length * part)] ?? duration;
  const count = (old?.count ?? 0) + 1;
  const totalMs = (old?.totalMs ?? 0) + duration;
  const stats = {
    count,
    totalMs,
    minMs: Math.min(old?.minMs ?? Infinity, duration),
    maxMs: Math.max(old?.maxMs ?? 0, duration),
    avgMs: totalMs / count,
    p50Ms: percentile(0.5),
    p95Ms: percentile(0.95),
  };
  measured.set(name, { stats, latest });
}

function describe({ name, duration, marks, metadata }: PerfMetric): string {
  const steps = marks.map((mark) => `${mark.name}:${mark.elapsed.toFixed(1)}ms`).join(' → ');
  return [`[PERF] ${name}: ${duration.toFixed(2)}ms`, steps && `(${steps})`, metadata && JSON.stringify(metadata)]
    .filter(Boolean)
    .join(' ');
}
