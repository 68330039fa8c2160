/*
 * Checks that a schedule at a skipped or repeated hour runs exactly once, and that the scheduler
 * neither repeats nor loses ticks when its timers and clock disagree. The second test is one
 * continuous story: each step starts from the clock and pending timer that the previous one left.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { matchesCron, SchedulerService } from './index.ts';

afterEach(() => vi.useRealTimers());

test.each([
  ['an ordinary night', '2026-03-01'],
  ['the night in which the hour is skipped', '2026-03-29'],
  ['the night in which the hour is repeated', '2026-10-25'],
])('a schedule for half past two runs once in %s', (_, date) => {
  // Midnight UTC is 01:00 or 02:00 in Budapest, so these four hours contain both 02:30s of the
  // October night, at 00:30 and 01:30 UTC.
  const minutes = Array.from({ length: 240 }, (_, minute) => Date.parse(date) + minute * 60_000 + 30);
  expect(minutes.filter((time) => matchesCron('30 2 * * *', 'Europe/Budapest', time))).toHaveLength(1);
});

test('each minute ticks once, even with inaccurate timers and a changed clock', () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 5, 10, 15, 59, 900) });
  const ticks: string[] = [];
  const scheduler = new SchedulerService(({ localTime }) => ticks.push(localTime));
  const after = (clockStep: number, ms: number) => {
    vi.setSystemTime(Date.now() + clockStep);
    vi.advanceTimersByTime(ms);
    return ticks.splice(0);
  };
  scheduler.start();
  scheduler.start();
  expect(after(0, 100)).toEqual(['10:16']);
  // The timer fires at 10:16:59.999, finds 10:16 already done, and aims again for the remaining
  // millisecond.
  expect(after(-1, 60_001), 'a timer that fires early').toEqual(['10:17']);
  expect(after(3_630_000, 90_000), 'sleep').toEqual(['11:18', '11:19']);
  expect(after(-600_000, 660_000), 'a clock that is set back').toEqual(['11:20']);
  // From 11:20 to 06:21 is 4 h 59 min, more than the three hours within which minutes count as
  // repeated.
  expect(after(-5 * 3_600_000, 60_000), 'one that was wrong').toEqual(['06:21']);
  scheduler.stop();
  expect(after(0, 600_000)).toEqual([]);
});
