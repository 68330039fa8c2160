import type { PointerEvent } from 'react';

/** Calls `onMove` with the distance from where the pointer was pressed, until it is released. */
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
