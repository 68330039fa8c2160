import { cn } from '../lib/cn.ts';

/** When each cube starts, in tenths of a second: a wave from the bottom left to the top right. */
const DELAYS = [2, 3, 4, 1, 2, 3, 0, 1, 2];

/** Takes its size and colour from the text around it. */
export function Spinner({ className }: { className?: string }) {
  return (
    <span
      role="status"
      aria-label="Loading"
      className={cn('inline-grid size-[1em] shrink-0 grid-cols-3 gap-[0.08em]', className)}
    >
      {DELAYS.map((delay, cube) => (
        <span key={cube} className="spinner-cube" style={{ animationDelay: `${delay / 10}s` }} />
      ))}
    </span>
  );
}
