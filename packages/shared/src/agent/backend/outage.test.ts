import { expect, test, vi } from 'vitest';
import { ERROR_DEFINITIONS } from '../errors/index.ts';
import { PROVIDER_AWAITED } from './events/base-event-adapter.ts';
import { Outage } from './outage.ts';

test('a turn survives ten seconds of failures, and later failures again', () => {
  vi.useFakeTimers();
  const outage = new Outage();
  const failure = { code: 'network_error' as const, ...ERROR_DEFINITIONS.network_error };
  const mayContinueAfter = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000);
    return outage.getPauseAfter(failure) !== undefined;
  };
  outage.hear(PROVIDER_AWAITED);
  expect([mayContinueAfter(5), mayContinueAfter(5), mayContinueAfter(2)]).toEqual([true, true, false]);
  expect(mayContinueAfter(60)).toBe(true);
  vi.useRealTimers();
});
