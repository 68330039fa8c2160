/*
 * Checks the debug log and the performance measurements by the lines they write to standard error.
 * The write function is replaced for the whole file, so nothing is printed and each line can be
 * examined.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { perf } from './perf.ts';

const stderr = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
const linesWritten = () => stderr.mock.calls.map(([text]) => String(text));

beforeEach(() => {
  stderr.mockClear();
  vi.unstubAllEnvs();
  vi.resetModules(); // The module reads the environment variable when it is loaded.
});

test.each(['', 'true', '1'])('with ZORVA_DEBUG=%j', async (value) => {
  // The variable must be set before the import, since the module reads it only while loading. Only
  // the value 1 switches the log on.
  vi.stubEnv('ZORVA_DEBUG', value);
  const { createLogger, debug, enableDebug } = await import('./debug.ts');
  debug('quiet unless switched on');
  expect(linesWritten()).toHaveLength(value === '1' ? 1 : 0);

  enableDebug();
  stderr.mockClear();
  const circular: Record<string, unknown> = { name: 'a' };
  // JSON.stringify throws on such a record, which leads to the fallback that marks the repetition.
  circular.self = circular;
  createLogger('hook-system').warn('Not run:', { twice: [value] }, circular, 3, null);
  // Cuts off the time, which differs in each run; the sample serves only for its length.
  expect(linesWritten().map((line) => line.slice('2026-12-26T07:00:00.000Z'.length))).toEqual([
    ` [hook-system] WARN  Not run: {"twice":["${value}"]} {"name":"a","self":"[Circular]"} 3 null\n`,
  ]);
});

test('measurements are counted, sorted and logged, even if the measured operation fails', async () => {
  // Only the performance clock is simulated, so it can be moved forward by 20 ms below.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  perf.measureSync('off', () => {});
  perf.setEnabled(true);
  // One run succeeds and one is rejected, and both must count.
  for (const fail of [false, true]) {
    await perf.measure('load', async () => fail && Promise.reject(new Error('gone'))).catch(() => {});
  }
  const span = perf.span('list', { workspace: 'w' });
  span.mark('readdir');
  span.setMetadata('count', 2);
  vi.advanceTimersByTime(20);
  span.end();
  perf.setEnabled(false);

  expect([...perf.getStats()].map(([name, { count }]) => [name, count])).toEqual([
    ['load', 2],
    ['list', 1],
  ]);
  expect(linesWritten().at(-1)).toMatch(
    / \[PERF\] list: \d+\.\d\dms \(readdir:\d+\.\dms\) \{"workspace":"w","count":2\}\n$/,
  );
  const summary = perf.formatStatsSummary().split('\n');
  // The name is padded to 40 characters and the count to 8.
  expect(summary[4]).toMatch(/^list {36} {7}1 +\d+\.\dms/);
  perf.clearMetrics();
  expect(perf.formatStatsSummary()).toBe('No performance metrics collected');
});
