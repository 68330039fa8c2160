import type { AgentEvent } from '@zorva-agent/core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ERROR_DEFINITIONS } from '../errors/index.ts';
import { Outage } from './outage.ts';

const failure = { code: 'network_error' as const, ...ERROR_DEFINITIONS.network_error };
const text: AgentEvent = { type: 'text_delta', text: 'Long ago' };
const callEnds = (isError: boolean): AgentEvent => ({ type: 'tool_result', toolUseId: 'c', result: '', isError });

test.each<[string, AgentEvent[], number]>([
  ['the provider stays away', [], 3],
  ['each answer breaks off', [text], 5],
  ['each answer breaks off in a tool call', [callEnds(true)], 5],
  ['the agent gets on between the outages', [text, callEnds(false)], Infinity],
])('a failure every five seconds, while %s', (_, between, survived) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const outage = new Outage();
  const isResumed = Array.from({ length: 20 }, () => {
    const pauseMs = outage.getPauseAfter(failure);
    for (const event of between) outage.hear(event);
    vi.advanceTimersByTime(5000);
    return pauseMs !== undefined;
  });
  expect(isResumed).toEqual(isResumed.map((_, index) => index < survived));
});

test.each([3_600_000, -3_600_000])('a clock that jumps by %d ms changes neither the patience nor its end', (jumpMs) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const outage = new Outage();
  outage.getPauseAfter(failure);
  vi.setSystemTime(Date.now() + jumpMs);
  expect(outage.getPauseAfter(failure)).toBeDefined();
  vi.advanceTimersByTime(15_000);
  expect(outage.getPauseAfter(failure)).toBeUndefined();
});
