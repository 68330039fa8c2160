import { useRef, useState, type PointerEvent } from 'react';

const FIRST_HEIGHT = 480;
const SMALLEST = { width: 300, height: 250 };
const MARGIN = 20;
/** Keeps the panel clear of the header's buttons. */
const TOP_MARGIN = 50;

/** A panel that is moved by its grip and resized at its corner. */
export function useFloatingPanel(firstWidth: number) {
  const panel = useRef<HTMLDivElement>(null);
  const [offset, setOffset] = useState({ x: 0, y: 0 });
  const [firstSize] = useState(() => ({
    width: firstWidth,
    height: Math.max(SMALLEST.height, Math.min(FIRST_HEIGHT, innerHeight - 2 * MARGIN)),
  }));
  const [size, setSize] = useState(firstSize);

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
    followPointer(event, (dx, dy) =>
      setSize({
        width: Math.max(SMALLEST.width, size.width + dx),
        height: Math.max(SMALLEST.height, size.height + dy),
      }),
    );
  }

  return {
    panel,
    firstSize,
    size,
    offset,
    gripProps: { onPointerDown: startMoving },
    cornerProps: { onPointerDown: startResizing },
  };
}

/** Reports how far the pointer has come from the press, until it is released. */
function followPointer(press: PointerEvent<HTMLElement>, onMove: (dx: number, dy: number) => void): void {
  const { clientX, clientY } = press;
  const handle: HTMLElement = press.currentTarget;
  const drag = new AbortController();
  const options = { signal: drag.signal };
  press.preventDefault();
  handle.setPointerCapture(press.pointerId);
  handle.addEventListener('pointermove', (move) => onMove(move.clientX - clientX, move.clientY - clientY), options);
  handle.addEventListener('lostpointercapture', () => drag.abort(), options);
}
