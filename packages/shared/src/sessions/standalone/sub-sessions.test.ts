/*
 * Tests the order, cascades, inheritance and family lookup of sub-sessions on real files. Before
 * each test, a new workspace gets a parent with three sub-sessions and one unrelated session, all
 * archived. Tests store a session again under the same id to change its fields, and use the
 * unrelated session to show that a cascade does not reach too far.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredSession } from '@zorva-agent/core';
import { beforeEach, expect, test } from 'vitest';
import { saveSession } from '../persistence-queue.ts';
import { loadSession } from '../session-file.ts';
import { getSessionFamily } from '../sub-sessions.ts';
import { listArchivedSessions } from './session-lists.ts';
import { deleteSession, flagSession } from './storage.ts';
import {
  archiveSessionCascade,
  createSubSession,
  deleteSessionCascade,
  getChildSessions,
  unarchiveSessionCascade,
  updateSiblingOrder,
} from './sub-sessions.ts';

let workspace: string;

/**
 * `fields` comes last, so it can override the defaults, including `isArchived`.
 */
function store(id: string, createdAt: number, fields: Partial<StoredSession> = {}): Promise<void> {
  return saveSession({ id, workspaceRootPath: workspace, createdAt, isArchived: true, messages: [], ...fields });
}
const storeChild = (id: string, createdAt: number, siblingOrder?: number) =>
  store(id, createdAt, { parentSessionId: 'parent', siblingOrder });
const childIds = () => getChildSessions(workspace, 'parent').map(({ id }) => id);

beforeEach(async () => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
  await Promise.all([store('parent', 1), store('other', 2)]);
  await Promise.all([storeChild('first', 3), storeChild('second', 4), storeChild('third', 5)]);
});

test('Sub-sessions are in the order that the user has set, and new ones come last', async () => {
  // No session has a `siblingOrder` yet, so the creation times 3, 4 and 5 decide.
  expect(childIds()).toEqual(['first', 'second', 'third']);
  // As soon as one sub-session has a place, creation times no longer count. "third" has 0 and
  // "first" has 2, while "second" has none and is sorted behind both.
  await Promise.all([storeChild('third', 5, 0), storeChild('first', 3, 2)]);
  expect(childIds()).toEqual(['third', 'first', 'second']);
  expect(getSessionFamily(workspace, 'first')).toMatchObject({
    parent: { id: 'parent' },
    self: { id: 'first' },
    siblings: [{ id: 'third' }, { id: 'second' }],
  });
});

test('A cascade changes the session and its sub-sessions, and no others', async () => {
  // Changes only the parent, so the three sub-sessions are still archived for the next call.
  expect(await unarchiveSessionCascade(workspace, 'parent', false)).toBe(1);
  // Three archived sub-sessions plus the parent, which is counted although it is already active.
  expect(await unarchiveSessionCascade(workspace, 'parent')).toBe(4);
  expect(listArchivedSessions(workspace).map(({ id }) => id)).toEqual(['other']);
  expect(await archiveSessionCascade(workspace, 'parent')).toBe(4);
  expect(listArchivedSessions(workspace)).toHaveLength(5);
  expect(await deleteSessionCascade(workspace, 'parent')).toBe(4);
  expect(listArchivedSessions(workspace).map(({ id }) => id)).toEqual(['other']);
});

test('Stores the order of the list, and keeps other changes made at the same time', async () => {
  // The empty id uses up index 1, so "first" gets 2. "second" is not in the list and keeps no
  // place, which puts it last. "third" is changed twice at the same time, and both changes must be
  // kept.
  await Promise.all([updateSiblingOrder(workspace, ['third', '', 'first']), flagSession(workspace, 'third')]);
  expect(childIds()).toEqual(['third', 'first', 'second']);
  expect(loadSession(workspace, 'third')).toMatchObject({ siblingOrder: 0, isFlagged: true });
  expect(loadSession(workspace, 'first')?.siblingOrder).toBe(2);
});

test('A new sub-session inherits from its parent, except name and labels, and cannot have sub-sessions', async () => {
  await store('parent', 1, { model: 'large', name: 'Parent', labels: ['bug'], enabledSourceSlugs: ['crm'] });
  // The empty list is a given value, so it replaces the parent's sources instead of falling back
  // to them.
  const child = await createSubSession(workspace, 'parent', { enabledSourceSlugs: [] });
  expect(child).toMatchObject({ parentSessionId: 'parent', model: 'large', enabledSourceSlugs: [] });
  expect([child.name, child.labels]).toEqual([undefined, undefined]);
  await expect(createSubSession(workspace, child.id)).rejects.toThrow('max 1 level');
  await expect(createSubSession(workspace, 'none')).rejects.toThrow('Parent session not found: none');
});

test('The sub-sessions of a deleted parent stay, but have no family', () => {
  // Deletes only the parent, unlike `deleteSessionCascade`.
  deleteSession(workspace, 'parent');
  // Sub-sessions are found by their `parentSessionId` alone, whereas a family also needs the
  // parent itself.
  expect(childIds()).toHaveLength(3);
  expect(getSessionFamily(workspace, 'first')).toBeNull();
});
