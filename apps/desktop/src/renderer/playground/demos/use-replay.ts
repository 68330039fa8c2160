import type { ActivityItem } from '@zorva-agent/ui/chat/turn-utils.ts';
import { useEffect, useMemo, useState } from 'react';

const MIN_STEP_MS = 1000;
const BEFORE_ANSWER_MS = 300;

/** Plays recorded activities one at a time. Until it is started, and for another list, all of them are there. */
export function useReplay(recorded: ActivityItem[]) {
  // The position is that of the running activity. One past the last waits for the answer, and the next has it.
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
