import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import { formatDistanceToNow } from 'date-fns';
import { atom, useAtomValue } from 'jotai';
import { formatShortDistance } from './dates.ts';

/**
 * Changes every half minute, so that the times are drawn again. Without this, a row would show "2s" until its session
 * changes.
 */
export const tickAtom = atom(0);
tickAtom.onMount = (setTick) => {
  const timer = setInterval(() => setTick((tick) => tick + 1), 30_000);
  return () => clearInterval(timer);
};

export function RelativeTime({ instant }: { instant: number }) {
  useAtomValue(tickAtom);
  return (
    <Hint side="bottom" label={formatDistanceToNow(instant, { addSuffix: true })}>
      <span className="shrink-0 text-[11px] whitespace-nowrap text-muted-foreground tabular-nums">
        {formatShortDistance(instant)}
      </span>
    </Hint>
  );
}
