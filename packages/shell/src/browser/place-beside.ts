import type { Size } from '../types.ts';
import type { Place } from './helper-extension.ts';

/** How far a new window is moved to the right and down. The title bar of the window behind it stays visible. */
const STEP = 30;

/**
 * Returns the place of a new window: a little below and beside the window in front, within the work area of its
 * display. Without this, a new window would cover the one in front exactly. The new window gets smaller if there is no
 * other way to keep it within the display.
 */
export function placeBeside(front: Place, size: Size, areas: Place[]): Place {
  const area = areas.find((candidate) => isMiddleInside(front, candidate)) ?? areas[0] ?? front;
  const [left, width] = moveAlong(front.left, size.width, area.left, area.width);
  const [top, height] = moveAlong(front.top, size.height, area.top, area.height);
  return { left, top, width, height };
}

/** Returns the position and the length of the new window along one side of the display. */
function moveAlong(front: number, length: number, start: number, room: number): [position: number, length: number] {
  const next = Math.max(front, start) + STEP;
  if (next + length <= start + room) return [next, length];
  // Begins again at the edge of the display, unless the window in front is there.
  if (front - start > STEP / 2) return [start, Math.min(length, room)];
  return [start + STEP, Math.min(length, room - STEP)];
}

function isMiddleInside({ left, top, width, height }: Place, area: Place): boolean {
  const x = left + width / 2 - area.left;
  const y = top + height / 2 - area.top;
  return x >= 0 && x < area.width && y >= 0 && y < area.height;
}
