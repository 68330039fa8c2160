import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';

const KEY_STEP = 16;

interface ResizeHandleProps {
  /** The direction in which the handle is dragged. */
  axis: 'x' | 'y';
  /** The size of the panel, in pixels. */
  value: number;
  min: number;
  max: number;
  onChange: (value: number) => void;
  /** Called at the end of a drag, and after each key. */
  onCommit?: (value: number) => void;
  /**
   * Set if the panel is to the right of the handle or below it. The panel then grows when the handle moves left or up.
   */
  isReversed?: boolean;
  label: string;
  /** Draws a thin line, for panels without a gap between them. */
  hasLine?: boolean;
  className?: string;
}

/** The edge between two panels. It takes up no space, and lights up near the pointer. */
export function ResizeHandle({
  axis,
  value,
  min,
  max,
  onChange,
  onCommit,
  isReversed,
  label,
  hasLine,
  className,
}: ResizeHandleProps) {
  const drag = useRef<{ from: number; start: number; latest: number }>(null);
  const [glowAt, setGlowAt] = useState<number | null>(null);
  const isX = axis === 'x';
  const positionOf = (event: PointerEvent) => (isX ? event.clientX : event.clientY);
  const moved = (start: number, distance: number) =>
    Math.round(Math.max(min, Math.min(max, start + (isReversed ? -distance : distance))));

  function startDrag(event: PointerEvent) {
    if (event.button !== 0) return;
    // Keeps the drag from selecting text, and from moving the focus away from where the user is typing.
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { from: positionOf(event), start: value, latest: value };
  }

  function followPointer(event: PointerEvent) {
    const { top, left } = event.currentTarget.getBoundingClientRect();
    setGlowAt(isX ? event.clientY - top : event.clientX - left);
    if (!drag.current) return;
    drag.current.latest = moved(drag.current.start, positionOf(event) - drag.current.from);
    onChange(drag.current.latest);
  }

  function endDrag() {
    if (drag.current) onCommit?.(drag.current.latest);
    drag.current = null;
    setGlowAt(null);
  }

  function moveByKey(event: KeyboardEvent) {
    const direction = (isX ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']).indexOf(event.key);
    if (direction === -1) return;
    event.preventDefault();
    event.stopPropagation();
    const next = moved(value, direction === 0 ? -KEY_STEP : KEY_STEP);
    onChange(next);
    onCommit?.(next);
  }

  return (
    <div
      data-slot="resize-handle"
      className={cn('relative z-local shrink-0 self-stretch', isX ? 'w-0' : 'h-0', className)}
    >
      <div
        role="separator"
        tabIndex={0}
        aria-label={label}
        aria-orientation={isX ? 'vertical' : 'horizontal'}
        aria-valuenow={value}
        aria-valuemin={min}
        aria-valuemax={max}
        className={cn(
          'group/edge absolute touch-none outline-hidden',
          isX
            ? 'inset-y-0 left-1/2 w-2.5 -translate-x-1/2 cursor-col-resize'
            : 'inset-x-0 top-1/2 h-2.5 -translate-y-1/2 cursor-row-resize',
        )}
        onPointerDown={startDrag}
        onPointerMove={followPointer}
        onPointerLeave={() => setGlowAt(null)}
        onLostPointerCapture={endDrag}
        onKeyDown={moveByKey}
      >
        <div
          className={cn(
            'absolute inset-0 m-auto group-focus-visible/edge:bg-ring',
            isX ? 'w-px' : 'h-px',
            hasLine && 'bg-border',
          )}
        />
        <div
          className={cn('absolute inset-0 m-auto', isX ? 'w-0.5' : 'h-0.5')}
          style={getResizeGradientStyle(glowAt, axis)}
        />
      </div>
    </div>
  );
}

function getResizeGradientStyle(offset: number | null, axis: 'x' | 'y'): CSSProperties {
  const shape = axis === 'x' ? `66vh at 50% ${offset ?? 0}px` : `66vw at ${offset ?? 0}px 50%`;
  const tint = (percent: number) => `color-mix(in oklch, var(--foreground) ${percent}%, transparent)`;
  return {
    transition: 'opacity 150ms ease-out',
    opacity: offset === null ? 0 : 1,
    background: `radial-gradient(circle ${shape}, ${tint(25)}, ${tint(12)} 30%, transparent 70%)`,
  };
}
