import { useEffect, useId } from 'react';
import { saveNow, saveSoon } from '@/lib/waiting-saves.ts';

/** Saves a text once typing pauses, and at once when its field or the page goes. `flush` saves what waits. */
export function useDelayedSave(save: (text: string) => Promise<unknown>): {
  schedule(text: string): void;
  flush(): void;
} {
  const id = useId();
  useEffect(() => () => void saveNow(id), [id]);
  return {
    schedule: (text) => saveSoon(id, () => save(text)),
    flush: () => void saveNow(id),
  };
}
