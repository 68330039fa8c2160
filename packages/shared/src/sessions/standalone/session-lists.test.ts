/*
 * Checks the split into completed and inbox lists, and the deletion of old archived sessions, on
 * sessions stored in a new folder for each test. The second test moves the clock back before it
 * creates each session, because `createSession` takes `lastUsedAt` from the clock, and returns to
 * the present before it deletes.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SessionMetadata } from '@zorva-agent/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { listSessions } from '../session-list.ts';
import { deleteOldArchivedSessions, listCompletedSessions, listInboxSessions } from './session-lists.ts';
import { createSession } from './storage.ts';

let workspace: string;
beforeEach(() => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
});
afterEach(() => vi.useRealTimers());

const idsOf = (sessions: SessionMetadata[]) => sessions.map(({ id }) => id).toSorted();

test('A status that the workspace no longer has counts as "todo", and archived sessions are in neither list', async () => {
  await createSession(workspace, { sessionStatus: 'blocked' }, 'gone');
  await createSession(workspace, { sessionStatus: 'done' }, 'done');
  await createSession(workspace, {}, 'none');
  await createSession(workspace, { sessionStatus: 'done', isArchived: true }, 'archived');
  expect(idsOf(listCompletedSessions(workspace))).toEqual(['done']);
  expect(idsOf(listInboxSessions(workspace))).toEqual(['gone', 'none']);
});

test('Deletes sessions that were archived before the limit', async () => {
  const now = Date.now();
  const daysAgo = (days: number) => now - days * 86_400_000;
  const createUsed = (days: number, id: string, isArchived: boolean, archivedAt?: number) => {
    // Only `Date` is faked, so the real timer functions stay available while the session is being
    // saved.
    vi.useFakeTimers({ now: daysAgo(days), toFake: ['Date'] });
    return createSession(workspace, { isArchived, archivedAt }, id);
  };
  await createUsed(1, 'archived-31', true, daysAgo(31));
  // The last use 50 days ago does not matter, because `archivedAt` takes precedence, and 29 days
  // is within the limit of 30.
  await createUsed(50, 'archived-29', true, daysAgo(29));
  // Without `archivedAt`, the last use 31 days ago decides.
  await createUsed(31, 'unknown-31', true);
  await createUsed(99, 'active', false);
  vi.setSystemTime(now);
  expect(deleteOldArchivedSessions(workspace, 30)).toBe(2);
  expect(idsOf(listSessions(workspace))).toEqual(['active', 'archived-29']);
});
