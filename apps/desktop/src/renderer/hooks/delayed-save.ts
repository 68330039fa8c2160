import { useEffect, useId } from 'react';
import { saveNow, saveSoon } from '@/lib/waiting-saves.ts';

/**
 * Saves a text when typing pauses, or earlier when the field is removed or the page closes. `flush` saves without
 * delay.
 */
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
