import type { LabelConfig } from '@zorva-agent/core';
import { extractLabelId } from '@zorva-agent/shared/labels';
import { atom } from 'jotai';
import { getSessionSessionStatus, orderedSessionsAtom } from '@/atoms/session-filter.ts';
import type { SessionMeta } from '@/atoms/sessions.ts';
import { labelsAtom, skillsAtom, sourcesAtom } from '@/atoms/workspace-data.ts';
import { labelRowId, sourceRowId, statusRowId } from './sidebar-ids.ts';

/** By row id. A row that is absent has nothing to count. */
type Counts = Map<string, number>;

type CountedSession = Pick<SessionMeta, 'isArchived' | 'isFlagged' | 'sessionStatus' | 'labels'>;

interface LabelTally {
  count: number;
  parent?: LabelTally;
  lastCounted?: CountedSession;
}

export const sidebarCountsAtom = atom((get): Counts => {
  const counts = countSessions(get(orderedSessionsAtom), get(labelsAtom));
  const sources = get(sourcesAtom);
  for (const { config } of sources) increment(counts, sourceRowId(config.type));
  return counts.set('nav:sources', sources.length).set('nav:skills', get(skillsAtom).length);
});

/** All counts in one pass: this runs at every change of any session. */
export function countSessions(sessions: readonly CountedSession[], labels: LabelConfig[]): Counts {
  const byStatus: Counts = new Map();
  const byLabel = new Map(labelTallies(labels));
  let archived = 0;
  let flagged = 0;
  for (const session of sessions) {
    if (session.isArchived) {
      archived++;
      continue;
    }
    if (session.isFlagged) flagged++;
    increment(byStatus, getSessionSessionStatus(session));
    for (const entry of session.labels ?? []) {
      // A session counts for its label and for all above it, and once for each.
      let tally = byLabel.get(entry) ?? byLabel.get(extractLabelId(entry));
      for (; tally && tally.lastCounted !== session; tally = tally.parent) {
        tally.count++;
        tally.lastCounted = session;
      }
    }
  }
  return new Map([
    ['nav:allSessions', sessions.length - archived],
    ['nav:flagged', flagged],
    ['nav:archived', archived],
    ...[...byStatus].map(([id, count]) => [statusRowId(id), count] as const),
    ...[...byLabel].map(([id, { count }]) => [labelRowId(id), count] as const),
  ]);
}

function labelTallies(labels: LabelConfig[], parent?: LabelTally): [string, LabelTally][] {
  return labels.flatMap(({ id, children = [] }) => {
    const tally = { count: 0, parent };
    return [[id, tally], ...labelTallies(children, tally)];
  });
}

function increment(counts: Counts, id: string): void {
  counts.set(id, (counts.get(id) ?? 0) + 1);
}
