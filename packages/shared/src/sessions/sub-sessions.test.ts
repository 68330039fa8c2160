/*
 * Tests the order of sub-sessions, the unarchiving cascade and the family lookup on stored
 * sessions. Each test starts in a new workspace with five archived sessions: a parent, its three
 * sub-sessions and an unrelated one that has to stay as it is.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredSession } from '@zorva-agent/core';
import { beforeEach, expect, test } from 'vitest';
import { saveSession } from './persistence-queue.ts';
import { listArchivedSessions } from './session-list.ts';
import { deleteSession } from './storage.ts';
import { getChildSessions, getSessionFamily, unarchiveSessionCascade } from './sub-sessions.ts';

let workspace: string;

function store(id: string, createdAt: number, fields: Partial<StoredSession> = {}): Promise<void> {
  return saveSession({ id, workspaceRootPath: workspace, createdAt, isArchived: true, messages: [], ...fields });
}
/**
 * Without `siblingOrder` the field is undefined, which means that the user has not placed the
 * sub-session.
 */
const storeChild = (id: string, createdAt: number, siblingOrder?: number) =>
  store(id, createdAt, { parentSessionId: 'parent', siblingOrder });
const childIds = () => getChildSessions(workspace, 'parent').map(({ id }) => id);

beforeEach(async () => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
  await Promise.all([store('parent', 1), store('other', 2)]);
  await Promise.all([storeChild('first', 3), storeChild('second', 4), storeChild('third', 5)]);
});

test('Sub-sessions stand in the order the user gave them, and new ones behind', async () => {
  expect(childIds()).toEqual(['first', 'second', 'third']);
  // Places "third" at 0 and "first" at 2. "second" has no place and so comes last, although it was
  // created before "third".
  await Promise.all([storeChild('third', 5, 0), storeChild('first', 3, 2)]);
  expect(childIds()).toEqual(['third', 'first', 'second']);
  expect(getSessionFamily(workspace, 'first')).toMatchObject({
    parent: { id: 'parent' },
    self: { id: 'first' },
    siblings: [{ id: 'third' }, { id: 'second' }],
  });
});

test('A cascade reaches the session and its sub-sessions, and no other', async () => {
  expect(await unarchiveSessionCascade(workspace, 'parent', false)).toBe(1);
  // The count includes the parent, which the call before has already unarchived.
  expect(await unarchiveSessionCascade(workspace, 'parent')).toBe(4);
  expect(listArchivedSessions(workspace).map(({ id }) => id)).toEqual(['other']);
});

test('The sub-sessions of a deleted parent stay, each for itself', () => {
  deleteSession(workspace, 'parent');
  expect(childIds()).toHaveLength(3);
  // The sub-session still names its parent, but the parent is no longer found, so there is no
  // family.
  expect(getSessionFamily(workspace, 'first')).toBeNull();
});
