import { mkdtempSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { loadSession } from './session-file.ts';
import { createSession, deleteSession } from './storage.ts';
import {
  archiveSessionCascade,
  createSubSession,
  deleteSessionCascade,
  getChildSessions,
  getSessionFamily,
  unarchiveSessionCascade,
  updateSiblingOrder,
} from './sub-sessions.ts';

let workspace: string;
let parent: string;
let children: string[];

async function newSubSession(): Promise<string> {
  await sleep(2); // each has its own time of creation, by which they are ordered
  return (await createSubSession(workspace, parent)).id;
}
const childIds = () => getChildSessions(workspace, parent).map(({ id }) => id);
const sessionFolders = () => readdirSync(join(workspace, 'sessions'));

beforeEach(async () => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
  const fields = { name: 'Parent', workingDirectory: homedir(), permissionMode: 'ask', model: 'large' } as const;
  parent = (await createSession(workspace, { ...fields, labels: ['bug'], isFlagged: true })).id;
  children = [await newSubSession(), await newSubSession(), await newSubSession()];
});

test('A sub-session works where and as its parent does, and has no sub-sessions', async () => {
  const [first = ''] = children;
  const stored = loadSession(workspace, first);
  expect(stored).toMatchObject({
    parentSessionId: parent,
    workingDirectory: homedir(),
    permissionMode: 'ask',
    model: 'large',
  });
  expect([stored?.name, stored?.labels, stored?.isFlagged]).toEqual([undefined, undefined, undefined]);
  await expect(createSubSession(workspace, first)).rejects.toThrow('sub-session of a sub-session');
  await expect(createSubSession(workspace, 'missing')).rejects.toThrow('Parent session not found: missing');
});

test('Sub-sessions stand in the order the user gave them, and new ones behind', async () => {
  const [first = '', second = '', third = ''] = children;
  expect(childIds()).toEqual([first, second, third]);
  await updateSiblingOrder(workspace, [third, '', first]);
  expect(childIds()).toEqual([third, first, second]);
  expect(getSessionFamily(workspace, first)).toMatchObject({
    parent: { id: parent },
    self: { id: first },
    siblings: [{ id: third }, { id: second }],
  });
});

test('A cascade reaches the session and its sub-sessions, and no other', async () => {
  const other = (await createSession(workspace)).id;
  expect(await archiveSessionCascade(workspace, parent)).toBe(4);
  expect(await unarchiveSessionCascade(workspace, parent, false)).toBe(1);
  expect(await unarchiveSessionCascade(workspace, parent)).toBe(4);
  expect(deleteSessionCascade(workspace, parent)).toBe(4);
  expect(sessionFolders()).toEqual([other]);
});

test('The sub-sessions of a deleted parent stay, each for itself', async () => {
  const [first = '', second, third] = children;
  deleteSession(workspace, parent);
  expect(getSessionFamily(workspace, first)).toBeNull();
  expect(deleteSessionCascade(workspace, first)).toBe(1);
  expect(deleteSessionCascade(workspace, '')).toBe(0);
  expect(sessionFolders().toSorted()).toEqual([second, third].toSorted());
});
