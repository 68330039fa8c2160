import type { ActivityItem } from '@zorva-agent/ui/chat/turn-utils.ts';
import { useEffect, useMemo, useState } from 'react';

const MIN_STEP_MS = 1000;
const BEFORE_ANSWER_MS = 300;

/**
 * Replays recorded activities one after another, as if an agent were working. Returns the complete list before a replay
 * starts, and again if `recorded` is replaced by another list.
 */
export function useReplay(recorded: ActivityItem[]) {
  // `position` is the index of the running activity. It equals the number of activities while the answer is awaited,
  // and is one higher when the answer is shown.
  const [run, setRun] = useState<{ of: ActivityItem[]; position: number }>();
  if (run && run.of !== recorded) setRun(undefined);

  useEffect(() => {
    if (!run || run.position > run.of.length) return undefined;
    const wait = run.position < run.of.length ? MIN_STEP_MS * (1 + Math.random()) : BEFORE_ANSWER_MS;
    const timer = setTimeout(() => setRun({ ...run, position: run.position + 1 }), wait);
    return () => clearTimeout(timer);
  }, [run]);

  const activities = useMemo(
    () =>
      run?.of.slice(0, run.position + 1).map((activity, index): ActivityItem => ({
        ...activity,
        status: index === run.position ? 'running' : 'completed',
      })) ?? recorded,
    [run, recorded],
  );

  return {
    activities,
    isStarted: run !== undefined,
    isPlaying: run !== undefined && run.position <= recorded.length,
    play: () => setRun({ of: recorded, position: 0 }),
    reset: () => setRun(undefined),
  };
}
