import type { PointerEvent } from 'react';

/**
 * Calls `onMove` at every movement until the pointer is released. `dx` and `dy` are the distance from the point where
 * it was pressed.
 */
export function followPointer(press: PointerEvent<HTMLElement>, onMove: (dx: number, dy: number) => void): void {
  const { clientX, clientY } = press;
  const handle: HTMLElement = press.currentTarget;
  const drag = new AbortController();
  const options = { signal: drag.signal };
  press.preventDefault();
  handle.setPointerCapture(press.pointerId);
  handle.addEventListener('pointermove', (move) => onMove(move.clientX - clientX, move.clientY - clientY), options);
  handle.addEventListener('lostpointercapture', () => drag.abort(), options);
}
