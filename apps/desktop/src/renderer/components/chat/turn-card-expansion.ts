import { useCallback, useEffect, useState } from 'react';
import { z } from 'zod';
import * as storage from '@/lib/local-storage.ts';

const MAX_SESSIONS = 100;

const mapShape = z.record(
  z.string(),
  z.object({ turns: z.array(z.string()), groups: z.array(z.string()), lastAccessed: z.number() }),
);

const readMap = (): z.infer<typeof mapShape> => storage.get(storage.KEYS.turnCardExpansion, mapShape, {});

/**
 * Remembers which cards and sub-agent groups the user has expanded. The component that calls this must have the
 * session's id as its React key, because the stored state is read only once.
 */
export function useTurnCardExpansion(sessionId: string) {
  const [stored] = useState(() => readMap()[sessionId]);
  const [expandedTurns, setExpandedTurns] = useState<ReadonlySet<string>>(() => new Set(stored?.turns));
  const [expandedActivityGroups, setExpandedActivityGroups] = useState<ReadonlySet<string>>(
    () => new Set(stored?.groups),
  );

  useEffect(
    () => storeExpansion(sessionId, [...expandedTurns], [...expandedActivityGroups]),
    [sessionId, expandedTurns, expandedActivityGroups],
  );

  const toggleTurn = useCallback((turnId: string, isExpanded: boolean) => {
    setExpandedTurns((ids) => new Set(isExpanded ? [...ids, turnId] : [...ids].filter((id) => id !== turnId)));
  }, []);

  return { expandedTurns, toggleTurn, expandedActivityGroups, setExpandedActivityGroups };
}

/**
 * Stores which cards of the session are expanded. Reads the stored data again first, because other windows store their
 * sessions there too. If there are too many sessions, removes those that were not shown for the longest time.
 */
function storeExpansion(sessionId: string, turns: string[], groups: string[]): void {
  const { [sessionId]: before, ...map } = readMap();
  if (turns.length + groups.length > 0) map[sessionId] = { turns, groups, lastAccessed: Date.now() };
  else if (!before) return;
  const entries = Object.entries(map).sort(([, a], [, b]) => a.lastAccessed - b.lastAccessed);
  storage.set(storage.KEYS.turnCardExpansion, Object.fromEntries(entries.slice(-MAX_SESSIONS)));
}
