import { useCallback, useEffect, useRef } from 'react';

const SAVE_DELAY_MS = 500;

/** Saves a text once typing pauses, and at once when its field or the page goes. `flush` saves what waits. */
export function useDelayedSave<Text = string>(
  save: (text: Text) => void,
): { schedule(text: Text): void; flush(): void } {
  const waiting = useRef<{ timer: number; save(): void }>(null);

  function schedule(text: Text): void {
    clearTimeout(waiting.current?.timer);
    waiting.current = { timer: window.setTimeout(flush, SAVE_DELAY_MS), save: () => save(text) };
  }

  const flush = useCallback(() => {
    const due = waiting.current;
    waiting.current = null;
    clearTimeout(due?.timer);
    due?.save();
  }, []);

  useEffect(() => {
    window.addEventListener('pagehide', flush);
    return () => {
      window.removeEventListener('pagehide', flush);
      flush();
    };
  }, [flush]);

  return { schedule, flush };
}
