/*
 * Runs the recorder with a stubbed `performance.now` and a fake `debugLog`, first disabled and
 * then enabled, through 51 switches that take 1 to 51 ms.
 */
import { expect, test, vi } from 'vitest';
import { rendererPerf as perf } from './perf.ts';

test('session switches are measured only if enabled, and the statistics include the last fifty complete ones', () => {
  const debugLog = vi.fn();
  vi.stubGlobal('window', { appBridge: { debugLog } });
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  perf.startSessionSwitch('a');
  expect(perf.endSessionSwitch('a')).toBeNull();
  expect(debugLog).not.toHaveBeenCalled();

  perf.init(true);
  for (let duration = 1; duration <= 51; duration++) {
    clock.mockReturnValue(0);
    // The next start replaces this measurement, so ending it below returns null and adds nothing
    // to the statistics.
    perf.startSessionSwitch('abandoned');
    perf.startSessionSwitch('a');
    clock.mockReturnValue(duration);
    perf.markSessionSwitch('a', 'ready');
    expect(perf.endSessionSwitch('abandoned')).toBeNull();
    perf.endSessionSwitch('a');
  }
  clock.mockRestore();
  expect(debugLog).toHaveBeenLastCalledWith('[perf]', 'Session switch complete: 51.0ms (ready:51ms)');
  // The 1 ms switch has dropped out, which leaves 2 to 51. Index 25 holds 27 and index 47 holds
  // 49.
  expect(perf.getStats()).toEqual({ count: 50, avgMs: 26.5, p50Ms: 27, p95Ms: 49, minMs: 2, maxMs: 51 });
});
