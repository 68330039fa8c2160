/*
 * Tests which sessions have a prepared runtime after typing, sent messages, ended turns and
 * passing time. The fake prepareAgent puts a session's id into a shared set, and endPreparation of
 * that session's test agent takes it out, so the set shows which runtimes are waiting. Time is
 * simulated, and the helper that advances it also lets pending promises run before the set is
 * read.
 */
import { rmSync } from 'node:fs';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ManagedSession } from '../session/managed-session.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { TestAgent, TestWorkspace } from '../session/test-session.ts';
import { Preparation } from './preparation.ts';

/** The ids of the sessions whose runtime waits for a message. */
const waiting = new Set<string>();
const workspace = new TestWorkspace();
const [first, second] = [await addSession('first'), await addSession('second')];
let preparation: Preparation;

beforeEach(() => {
  vi.useFakeTimers();
  waiting.clear();
  preparation = new Preparation({
    async prepareAgent({ id }, isWanted) {
      // Lets end() run before isWanted is asked, as it can while the real method connects the
      // sources.
      await Promise.resolve();
      if (isWanted()) waiting.add(id);
    },
  });
});
afterEach(() => {
  // The tests share both sessions, so a turn left behind by a failed test would block preparation
  // in the next one.
  first.turn = null;
  vi.useRealTimers();
});

async function addSession(id: string): Promise<ManagedSession> {
  const session = await workspace.addSession(id);
  const endPreparation = () => void waiting.delete(id);
  session.agent = Object.assign(new TestAgent(session), { endPreparation });
  return session;
}

function beginTurn(session: ManagedSession): void {
  session.turn = new RunningTurn(session.id, { messageId: '', text: '' });
  // Typing counts as a new message only if it is later than this time, so the tests let a second
  // pass between the two.
  session.lastMessageAt = Date.now();
}

/** Lets this time pass, and returns which runtimes are waiting after it. */
async function after(ms: number): Promise<string[]> {
  await vi.advanceTimersByTimeAsync(ms);
  return [...waiting];
}

test('only the session in which the user types has a prepared runtime, until two minutes after the last key', async () => {
  preparation.noteTyping(first);
  expect(await after(100_000)).toEqual(['first']);
  preparation.noteTyping(second);
  expect(await after(100_000)).toEqual(['second']);
  preparation.end(first); // Reported late, by the window that showed the first session.
  preparation.noteTyping(second);
  // Typing at 200 s restarted the two minutes, so the runtime is kept at 300 s and gone at 330 s.
  expect(await after(100_000)).toEqual(['second']);
  expect(await after(30_000)).toEqual([]);
  preparation.noteTyping(first);
  // Ends while prepareAgent is still waiting, so isWanted returns false and the id is not added.
  preparation.end(first);
  expect(await after(0)).toEqual([]);
});

test('a message that was sent keeps its runtime, even if the user leaves the session at once', async () => {
  preparation.noteTyping(first);
  await after(1000);
  beginTurn(first);
  preparation.noteTyping(second);
  expect(await after(1000)).toEqual(['first', 'second']);
  first.turn = null; // stopped before the agent needed the runtime
  preparation.noteTurnEnd(first);
  expect(await after(0)).toEqual(['second']);
});

test('a message that is typed during a turn gets its runtime after the turn', async () => {
  preparation.noteTyping(first);
  await after(1000);
  waiting.clear(); // used by the turn
  beginTurn(first);
  first.turn = null;
  preparation.noteTurnEnd(first);
  expect(await after(1000)).toEqual([]);

  beginTurn(first);
  await after(1000);
  preparation.noteTyping(first);
  expect(await after(1000)).toEqual([]);
  first.turn = null;
  preparation.noteTurnEnd(first);
  expect(await after(1000)).toEqual(['first']);
});

test('no runtime starts in a session whose folder was deleted, because it would create the folder again', async () => {
  const deleted = await addSession('deleted');
  // The test does not mark the session as deleted, so the check of the folder has to stop the
  // runtime.
  rmSync(getSessionPath(deleted.workspace.rootPath, deleted.id), { recursive: true });
  preparation.noteTyping(deleted);
  expect(await after(1000)).toEqual([]);
});
