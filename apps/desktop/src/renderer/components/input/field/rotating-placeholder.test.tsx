/*
 * Checks with fake timers that the texts rest without input and that a pointer move starts them
 * again.
 */
import { act, fireEvent, render } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { RotatingPlaceholder } from './rotating-placeholder.tsx';

test('the texts stop changing while nobody uses the window, and continue when somebody does', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { container } = render(<RotatingPlaceholder placeholders={Array.from({ length: 100 }, (_, n) => `${n}`)} />);
  const shownAfter = (ms: number) => {
    act(() => void vi.advanceTimersByTime(ms));
    return Number(container.textContent);
  };
  // One interval of 5000 ms plus the fade of 300 ms, because the text changes only when the fade
  // ends.
  expect(shownAfter(5300)).toBe(1);
  const resting = shownAfter(60_000);
  expect(shownAfter(60_000)).toBe(resting);
  fireEvent.pointerMove(document.body);
  expect(shownAfter(5000)).toBe(resting + 1);
});
