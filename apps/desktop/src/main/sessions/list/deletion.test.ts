/*
 * Runs session deletion against real folders and a real shell process, then checks what remains in
 * the registry, on disk and among the events. Each test gets a new workspace and fills it with
 * sessions, some of which have an agent and a running turn. The order of steps matters: a session
 * leaves the registry first, then its agent and shells end, and its folder goes last. A save
 * requested after that must not bring the folder back.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { beforeEach, expect, test } from 'vitest';
import type { ManagedSession } from '../session/managed-session.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { TestAgent, TestWorkspace } from '../session/test-session.ts';
import { flushSession, persistSession } from '../storage/persistence.ts';
import { deleteSession, deleteSessionCascade } from './deletion.ts';

let workspace: TestWorkspace;
beforeEach(() => {
  workspace = new TestWorkspace();
});

const folderOf = ({ id, workspace: { rootPath } }: ManagedSession) => getSessionPath(rootPath, id);

/**
 * Puts a session into the state of a turn in progress. Its message is still queued, so a test can
 * see that deletion clears the queue as well as the turn.
 */
async function addWorkingSession(id: string, parentSessionId?: string) {
  const session = await workspace.addSession(id, { parentSessionId });
  const agent = new TestAgent(session);
  const turn = new RunningTurn(session.id, { messageId: 'message-3', text: 'Go on' });
  Object.assign(session, { agent, turn, messageQueue: [turn.outgoing] });
  return { session, agent, turn };
}

test('a deleted session ends its agent first, and its folder is not created again', async () => {
  const { session, agent, turn } = await addWorkingSession('one');
  const steps: string[] = [];
  // Notes whether the folder exists at that moment, then requests a save, as code that finishes
  // late would do.
  const writeLate = (step: string) => {
    steps.push(`${step}: ${existsSync(folderOf(session)) ? 'folder' : 'no folder'}`);
    persistSession(session);
  };
  // 50 ms is below the 1000 ms that deletion waits for an agent, so this step still finds the
  // folder.
  agent.abort = async () => {
    await sleep(50);
    writeLate('turn');
  };
  const env = { ...process.env, ZORVA_SESSION_DIR: folderOf(session) };
  // The exit is listened for before the deletion begins, because an earlier exit would be missed.
  const shellEnded = once(spawn('sh', ['-c', "eval 'sleep 100'"], { env, detached: true }), 'exit');
  const call = { toolUseId: 'call', toolName: 'Bash', toolInput: { command: 'sleep 100' }, shellId: 'shell' };
  // Deletion learns from the messages which commands still run, so the shell needs a call here
  // that is marked as backgrounded.
  session.messages = [{ id: 'm', role: 'tool', content: '', timestamp: 1, toolStatus: 'backgrounded', ...call }];
  session.messagesLoaded = true;
  const deleted = deleteSession(workspace.registry, session);
  // Holds before the promise settles, because the session is removed from the registry ahead of
  // the first wait.
  expect(workspace.registry.get('one')).toBeUndefined();
  await deleted;
  await shellEnded;
  writeLate('afterwards');
  await flushSession(session);

  expect(steps).toEqual(['turn: folder', 'afterwards: no folder']);
  expect(existsSync(folderOf(session))).toBe(false);
  expect(agent.isDisposed).toBe(true);
  expect(turn.stopRequested).toBe(true);
  expect(session).toMatchObject({ turn: null, messageQueue: [] });
  expect(workspace.events).toEqual([{ type: 'session_deleted', sessionId: 'one' }]);
});

test("the Claude runtime's copy of a conversation is deleted with the last session that uses it", async () => {
  // The parent uses the first conversation, the child and its twin share the second, and no
  // session uses the third.
  const [own, shared, foreign] = [randomUUID(), randomUUID(), randomUUID()];
  const claude = join(homedir(), '.claude');
  const copyOf = (id: string) =>
    [`projects/-shop/${id}.jsonl`, `projects/-shop/${id}/subagents/agent.jsonl`, `file-history/${id}/a@v1`].map(
      (file) => join(claude, file),
    );
  for (const file of [own, shared, foreign].flatMap(copyOf)) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '');
  }
  const parent = await workspace.addSession('parent', { sdkSessionId: own });
  await workspace.addSession('child', { parentSessionId: 'parent', sdkSessionId: shared });
  const twin = await workspace.addSession('twin', { sdkSessionId: shared });
  const left = () => [own, shared, foreign].map((id) => copyOf(id).filter(existsSync).length);

  await deleteSessionCascade(workspace.registry, parent);
  // The child is gone too, but the twin still uses the shared conversation, so its three files
  // stay until the twin is deleted.
  expect(left()).toEqual([0, 3, 3]);
  await deleteSession(workspace.registry, twin);
  expect(left()).toEqual([0, 0, 3]);
});

test('a session is deleted with its sub-sessions, even if an agent does not stop or fails to end', async () => {
  const parent = await addWorkingSession('parent');
  const children = [await addWorkingSession('first', 'parent'), await addWorkingSession('second', 'parent')];
  const other = await workspace.addSession('other', { parentSessionId: 'someone' });
  // This promise never settles, so the deletion goes on only when its time limit of one second
  // wins the race.
  parent.agent.abort = () => new Promise(() => {});
  if (children[0]) children[0].agent.abort = () => Promise.reject(new Error('Gone'));

  const { count } = await deleteSessionCascade(workspace.registry, parent.session);
  expect(count).toBe(3);
  for (const { session, agent } of [parent, ...children]) {
    expect([agent.isDisposed, existsSync(folderOf(session))]).toEqual([true, false]);
  }
  expect(workspace.registry.all()).toEqual([other]);
  expect(workspace.events).toEqual([{ type: 'session_deleted_cascade', sessionId: 'parent', count: 3 }]);
});
