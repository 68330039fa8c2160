import type { PointerEvent } from 'react';
import { followPointer } from '@/lib/follow-pointer.ts';

export interface Size {
  width: number;
  height: number;
}

/**
 * Returns a handler for the pointer press on a resize handle. Until the pointer is released, `size` follows it along
 * the given axes, but never becomes smaller than `smallest`.
 */
export function resizeOnPress(
  size: Size,
  smallest: Size,
  onChange: (size: Size) => void,
  axes: 'x' | 'y' | 'both' = 'both',
) {
  return (press: PointerEvent<HTMLElement>) =>
    followPointer(press, (dx, dy) =>
      onChange({
        width: Math.max(smallest.width, size.width + (axes === 'y' ? 0 : dx)),
        height: Math.max(smallest.height, size.height + (axes === 'x' ? 0 : dy)),
      }),
    );
}
