import { useRef, useState, type PointerEvent } from 'react';
import { followPointer } from '@/lib/follow-pointer.ts';

const FIRST_HEIGHT = 480;
const SMALLEST = { width: 300, height: 250 };
const MARGIN = 20;
/** The panel cannot be moved closer to the top of the window, so that it never covers the buttons in the header. */
const TOP_MARGIN = 50;

/** Lets the user move a panel by its grip and resize it at its corner. */
export function useFloatingPanel(firstWidth: number) {
  const panel = useRef<HTMLDivElement>(null);
  const [offset, setOffset] = useState({ x: 0, y: 0 });
  const [size, setSize] = useState<typeof SMALLEST>();
  // The panel is not higher than the space beside the trigger. Otherwise, the send button would be outside the window.
  const room = `var(--radix-popover-content-available-height, ${FIRST_HEIGHT}px)`;
  const firstSize = { width: firstWidth, height: `clamp(${SMALLEST.height}px, ${room}, ${FIRST_HEIGHT}px)` };

  function startMoving(event: PointerEvent<HTMLElement>) {
    const box = panel.current?.getBoundingClientRect();
    if (!box) return;
    followPointer(event, (dx, dy) =>
      setOffset({
        x: offset.x + Math.max(MARGIN - box.left, Math.min(dx, innerWidth - MARGIN - box.right)),
        y: offset.y + Math.max(TOP_MARGIN - box.top, Math.min(dy, innerHeight - MARGIN - box.bottom)),
      }),
    );
  }

  function startResizing(event: PointerEvent<HTMLElement>) {
    const box = panel.current?.getBoundingClientRect();
    if (!box) return;
    followPointer(event, (dx, dy) =>
      setSize({
        width: Math.max(SMALLEST.width, box.width + dx),
        height: Math.max(SMALLEST.height, box.height + dy),
      }),
    );
  }

  return {
    panel,
    firstSize,
    size: size ?? firstSize,
    offset,
    gripProps: { onPointerDown: startMoving },
    cornerProps: { onPointerDown: startResizing },
  };
}
