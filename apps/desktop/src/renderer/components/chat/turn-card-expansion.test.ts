import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useTurnCardExpansion } from './turn-card-expansion.ts';

afterEach(() => void vi.useRealTimers());

function show(sessionId: string) {
  vi.setSystemTime(Date.now() + 1);
  return renderHook(() => useTurnCardExpansion(sessionId)).result;
}

test('expanded cards are remembered for the hundred sessions that were shown last', () => {
  const expandIn = (sessionId: string) => {
    const session = show(sessionId);
    act(() => session.current.toggleTurn('turn', true));
  };
  for (let number = 0; number < 100; number++) expandIn(`s${number}`);
  show('s0');
  show('never expanded');
  expandIn('s100');
  const isRemembered = (sessionId: string) => show(sessionId).current.expandedTurns.has('turn');
  expect(['s0', 's1', 's2', 's100'].map(isRemembered)).toEqual([true, false, true, true]);
});
