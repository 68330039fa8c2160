/*
 * Tests the two timer hooks behind the turn card demos against a fake clock that starts at 0, so
 * expected times are plain milliseconds since the start of the test. The streaming tests check
 * when each piece of text appears and when a run starts again. The replay tests fix Math.random to
 * get exact waiting times, then follow the statuses from step to step. Both groups also check that
 * no timer is left behind.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { simpleMix, threeSteps } from '../samples/workflows.ts';
import { useReplay } from './use-replay.ts';
import { type SimulationSpeed, useStreamingSimulation } from './use-streaming-simulation.ts';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => {
  // Components are removed while the fake timers are still installed, so that their effects clear
  // each timer with the same fake clock that created it.
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pass = (milliseconds: number) => act(() => void vi.advanceTimersByTime(milliseconds));
/**
 * A replay needs one call per step: its next timer is set by an effect, which runs when act ends.
 * The streaming hook sets its next timer inside the current one, so a single pass can cover
 * several steps.
 */
const nextTimer = () => act(() => void vi.advanceTimersToNextTimer());

// Only the first character of a step decides the pause. In 'Yes, indeed' at fast speed the comma
// is the fourth character of the first step, so the next step follows after 5 ms, not 50.
test.each<[SimulationSpeed, string, string[]]>([
  ['normal', 'ab.c', ['100 ab', '110 ab.c', '260 done']],
  ['fast', 'Yes, indeed', ['100 Yes,', '105 Yes, ind', '110 Yes, indeed', '115 done']],
  ['slow', 'a,b', ['100 a', '120 a,', '420 a,b', '440 done']],
  ['normal', '', ['100 done']],
])('at %s speed, "%s" pauses only after a step that begins with punctuation', (speed, text, expected) => {
  const { result } = renderHook(() => useStreamingSimulation(text, speed));
  const seen = expected.map(() => {
    nextTimer();
    return `${Date.now()} ${result.current.isComplete ? 'done' : result.current.streamedText}`;
  });
  expect(seen).toEqual(expected);
  expect(result.current.streamedText).toBe(text);
  expect(vi.getTimerCount()).toBe(0);
});

test('the text starts again only if the speed changes, and no timer is left when the component is removed', () => {
  const { result, rerender, unmount } = renderHook(
    (speed: SimulationSpeed) => useStreamingSimulation('abcdefgh', speed),
    { initialProps: 'slow' },
  );
  pass(120);
  rerender('slow');
  expect(result.current).toMatchObject({ streamedText: 'ab', startedAt: 0 });
  rerender('fast');
  // The change of speed empties the text at once and moves the start time to 120. The first fast
  // step then comes 100 ms later, with four characters.
  expect(result.current).toMatchObject({ streamedText: '', startedAt: 120 });
  pass(100);
  expect(result.current).toMatchObject({ streamedText: 'abcd', startedAt: 120 });
  unmount();
  expect(vi.getTimerCount()).toBe(0);
});

function startReplay() {
  // With 0.5, each activity takes 1000 * (1 + 0.5) = 1500 ms.
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  const hook = renderHook(useReplay, { initialProps: threeSteps.activities });
  act(() => hook.result.current.play());
  return { ...hook, statuses: () => hook.result.current.activities.map(({ status }) => status).join(' ') };
}

test('a replay runs one activity at a time, and waits a moment before the answer', () => {
  const { result, statuses } = startReplay();
  const seen = Array.from({ length: 5 }, () => {
    const moment = [Date.now(), statuses(), result.current.isPlaying];
    nextTimer();
    return moment;
  });
  // At 4500 all three activities are completed but the replay still counts as playing, because the
  // 300 ms before the answer remain.
  expect(seen).toEqual([
    [0, 'running', true],
    [1500, 'completed running', true],
    [3000, 'completed completed running', true],
    [4500, 'completed completed completed', true],
    [4800, 'completed completed completed', false],
  ]);
  expect(result.current.isStarted).toBe(true);
});

test('a reset replay does not affect the next one, and another list of activities ends a replay', () => {
  const { result, rerender, statuses } = startReplay();
  pass(1000);
  act(() => result.current.reset());
  act(() => result.current.play());
  // The clock is now at 2000. The first replay's timer was due at 1500 and would have completed an
  // activity if reset had not cancelled it; the second replay's is due at 2500.
  pass(1000);
  expect(statuses()).toBe('running');

  rerender(simpleMix.activities);
  expect(result.current.activities).toBe(simpleMix.activities);
  rerender(threeSteps.activities);
  expect(result.current.isStarted).toBe(false);
  expect(vi.getTimerCount()).toBe(0);
});
