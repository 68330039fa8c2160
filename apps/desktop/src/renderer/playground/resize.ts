import type { PointerEvent } from 'react';
import { followPointer } from '@/lib/follow-pointer.ts';

export interface Size {
  width: number;
  height: number;
}

/** What a press on a handle does: the size follows the pointer along the handle's axes, down to the smallest. */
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
