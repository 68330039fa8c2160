import type { CSSProperties } from 'react';
import { cn } from '../lib/cn.ts';

/** When each cube starts, in tenths of a second: a wave from the bottom left to the top right. */
const DELAYS = [2, 3, 4, 1, 2, 3, 0, 1, 2];
const STEP_MS = 100;
const STEPS = 13;

const spinners = new Set<HTMLElement>();
let timer: ReturnType<typeof setInterval> | undefined;

/** Takes its size and colour from the text around it. */
export function Spinner({ className }: { className?: string }) {
  return (
    <span
      ref={spin}
      role="status"
      aria-label="Loading"
      className={cn('inline-grid size-[1em] shrink-0 grid-cols-3 gap-[0.08em]', className)}
    >
      {DELAYS.map((delay, cube) => (
        <span key={cube} className="spinner-cube" style={{ '--delay': delay } as CSSProperties} />
      ))}
    </span>
  );
}

/**
 * Moves all spinners together, ten times a second. The browser would animate them sixty times a second, which keeps half
 * a core busy on a computer without a graphics card.
 */
function spin(spinner: HTMLElement | null) {
  if (!spinner) return undefined;
  spinners.add(spinner);
  draw(spinner);
  timer ??= setInterval(() => spinners.forEach(draw), STEP_MS);
  return () => {
    spinners.delete(spinner);
    if (spinners.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

function draw({ style }: HTMLElement): void {
  style.setProperty('--spinner-wave', `${Math.floor(performance.now() / STEP_MS) % STEPS}`);
}
