import type { LabelConfig } from '@zorva-agent/core';
import { extractLabelId } from '@zorva-agent/shared/labels';
import { atom } from 'jotai';
import { getSessionSessionStatus, workspaceSessionMetasAtom } from '@/atoms/session-filter.ts';
import type { SessionMeta } from '@/atoms/sessions.ts';
import { labelsAtom, skillsAtom, sourcesAtom } from '@/atoms/workspace-data.ts';
import { labelRowId, sourceRowId, statusRowId } from './sidebar-ids.ts';

/** The counts by row id. A row without an entry has the count 0. */
type Counts = Map<string, number>;

type CountedSession = Pick<SessionMeta, 'isArchived' | 'isFlagged' | 'sessionStatus' | 'labels'>;

const sessionCounterAtom = atom((get) => createSessionCounter(get(labelsAtom)));

export const sidebarCountsAtom = atom((get): Counts => {
  const counts = get(sessionCounterAtom)(get(workspaceSessionMetasAtom));
  const sources = get(sourcesAtom);
  for (const { config } of sources) add(counts, sourceRowId(config.type), 1);
  return counts.set('nav:sources', sources.length).set('nav:skills', get(skillsAtom).length);
});

/**
 * Creates a function that counts sessions. It runs after every change of a session, so it only counts the part of the
 * list that differs from the last call.
 */
export function createSessionCounter(labels: LabelConfig[]): (sessions: readonly CountedSession[]) => Counts {
  const labelRows = new Map(rowsByLabel(labels));
  const counts: Counts = new Map();
  let counted: readonly CountedSession[] = [];

  function count(sessions: CountedSession[], step: number): void {
    for (const session of sessions) for (const id of rowsOf(session, labelRows)) add(counts, id, step);
  }

  return (sessions) => {
    const shorter = Math.min(counted.length, sessions.length);
    let head = 0;
    let tail = 0;
    while (head < shorter && counted[head] === sessions[head]) head++;
    while (head + tail < shorter && counted.at(-1 - tail) === sessions.at(-1 - tail)) tail++;
    count(counted.slice(head, counted.length - tail), -1);
    count(sessions.slice(head, sessions.length - tail), 1);
    counted = sessions;
    return new Map(counts);
  };
}

/** Returns the rows whose counts include a session. */
function rowsOf(session: CountedSession, labelRows: Map<string, string[]>): Iterable<string> {
  if (session.isArchived) return ['nav:archived'];
  const rows = new Set(['nav:allSessions', statusRowId(getSessionSessionStatus(session))]);
  if (session.isFlagged) rows.add('nav:flagged');
  for (const entry of session.labels ?? []) for (const id of labelRows.get(extractLabelId(entry)) ?? []) rows.add(id);
  return rows;
}

/** Returns the rows of each label: its own row, and the rows of all labels above it. */
function rowsByLabel(labels: LabelConfig[], above: string[] = []): [string, string[]][] {
  return labels.flatMap(({ id, children = [] }) => {
    const rows = [...above, labelRowId(id)];
    return [[id, rows], ...rowsByLabel(children, rows)];
  });
}

function add(counts: Counts, id: string, step: number): void {
  const count = (counts.get(id) ?? 0) + step;
  if (count === 0) counts.delete(id);
  else counts.set(id, count);
}
