import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as eventLoop } from 'node:timers/promises';
import type { Message } from '@zorva-agent/core';
import { addWorkspace, getSessionDraft } from '@zorva-agent/shared/config';
import { getSessionFilePath, getSessionPath, loadSession } from '@zorva-agent/shared/sessions';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { eventually } from '@zorva-agent/shared/utils/test-waiting';
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest';
import { bundleForNode } from '../../../scripts/bundle.mjs';
import type { SessionEvent } from '../../shared/session-events.ts';
import { prepareConfig, startModel } from './agent/test-agents.ts';
import { SessionManager } from './session-manager.ts';

// Complete sessions as windows use them, with the real agent runtime and a fake model.

prepareConfig();
const first = await startModel('first');
const second = await startModel('second');
const rootPath = mkdtempSync(join(homedir(), 'workspace-'));
const workspace = addWorkspace({ name: 'Work', rootPath });

/** An answer that takes so long that the test always interrupts it. */
const COUNTING = { text: 'one two three '.repeat(500), pieces: 1000, delayMs: 200 };

let events: SessionEvent[];
let sessions: SessionManager;

function start(): void {
  events = [];
  sessions = new SessionManager((_, __, ...args) => events.push(args[0] as SessionEvent));
  void sessions.initialize();
}

beforeEach(start);
afterEach(() => sessions.cleanup());
afterAll(() => Promise.all([first.close(), second.close()]));

/** Waits for the next event of this type, and removes all events up to it. */
async function waitFor<Type extends SessionEvent['type']>(sessionId: string, type: Type) {
  return eventually(() => {
    const index = events.findIndex(
      (event) => event.type === type && 'sessionId' in event && event.sessionId === sessionId,
    );
    if (index < 0) throw new Error(`No event "${type}"`);
    return events.splice(0, index + 1).at(-1) as Extract<SessionEvent, { type: Type }>;
  });
}

async function readConversation(sessionId: string): Promise<string[]> {
  const session = await sessions.getSession(sessionId);
  return (session?.messages ?? []).map(({ role, content }: Message) => `${role}: ${content}`);
}

function bash(command: string) {
  return { tool: { name: 'Bash', input: { command, description: 'Run it' } } };
}

test('a session from its first message to its end', async () => {
  first.use(
    { when: 'make a note', reply: [bash('echo done > note.txt'), { text: 'The note is made.', pieces: 1 }] },
    { when: 'count', reply: COUNTING },
    { when: 'never mind', reply: { text: 'Fine.' } },
  );
  const fields = { llmConnection: 'first', permissionMode: 'ask', workingDirectory: rootPath } as const;
  const { id } = await sessions.createSession(workspace.id, fields);

  const turn = sessions.sendMessage(id, 'Please make a note');
  const { request } = await waitFor(id, 'permission_request');
  expect(existsSync(join(rootPath, 'note.txt'))).toBe(false);
  await sessions.getSession(id); // as a window does when it opens or reloads
  expect(await waitFor(id, 'permission_request')).toMatchObject({ request });
  sessions.respondToPermission(id, request.requestId, true, false);
  await turn;
  expect(readFileSync(join(rootPath, 'note.txt'), 'utf8')).toBe('done\n');
  const answered = ['tool_result', 'text_delta', 'text_complete', 'complete'];
  expect(events.map(({ type }) => type).filter((type) => answered.includes(type))).toEqual(answered);

  await waitFor(id, 'complete');

  void sessions.sendMessage(id, 'Please count');
  await waitFor(id, 'text_delta');
  void sessions.sendMessage(id, 'Never mind, never mind');
  expect(await waitFor(id, 'user_message')).toMatchObject({ status: 'queued' });
  expect(await waitFor(id, 'user_message')).toMatchObject({ status: 'processing' });
  await waitFor(id, 'complete');

  void sessions.sendMessage(id, 'Please count');
  await waitFor(id, 'text_delta');
  sessions.cancelProcessing(id);
  await waitFor(id, 'interrupted');
  await waitFor(id, 'complete');
  expect(await readConversation(id)).toEqual([
    'user: Please make a note',
    'tool: (Bash completed with no output)',
    'assistant: The note is made.',
    'user: Please count',
    expect.stringMatching(/^assistant: one/),
    'info: Response interrupted',
    'user: Never mind, never mind',
    'assistant: Fine.',
    'user: Please count',
    expect.stringMatching(/^assistant: one/),
    'info: Response interrupted',
  ]);

  await sessions.runCommand(id, { type: 'rename', name: 'Notes' });
  await sessions.runCommand(id, { type: 'setLabels', labels: ['work'] });
  await sessions.runCommand(id, { type: 'flag' });
  await sessions.cleanup();
  start();

  expect(sessions.getSessions(workspace.id)).toMatchObject([{ id, name: 'Notes', labels: ['work'], isFlagged: true }]);
  await sessions.sendMessage(id, 'What did I say?');
  expect(JSON.stringify(first.requests.at(-1)?.body)).toContain('Please make a note');
  const child = await sessions.createSubSession(workspace.id, id);
  expect(await sessions.runCommand(id, { type: 'deleteCascade' })).toEqual({ count: 2 });
  expect(sessions.getSessions()).toEqual([]);
  expect(existsSync(join(rootPath, 'sessions', child.id))).toBe(false);
});

test('ten sessions work at the same time on two connections, and each gets its own answer', async () => {
  const providers = { first, second };
  for (const [slug, provider] of Object.entries(providers)) {
    provider.use({
      when: /number (\d)/,
      reply: (_, match) => ({ text: `${slug} ${match?.[1]}`, pieces: 5, delayMs: 100 }),
    });
  }
  const ask = async (_: unknown, number: number) => {
    const llmConnection = number % 2 ? 'first' : 'second';
    const { id } = await sessions.createSession(workspace.id, { llmConnection });
    await sessions.sendMessage(id, `You are number ${number}`);
    const answer = `${llmConnection} ${number}`;
    expect(await readConversation(id)).toEqual([`user: You are number ${number}`, `assistant: ${answer}`]);
    const own = events.filter((event) => 'sessionId' in event && event.sessionId === id);
    expect(own.map((event) => (event.type === 'text_delta' ? event.delta : '')).join('')).toBe(answer);
  };
  await Promise.all(Array.from({ length: 10 }, ask));
});

test.each(['stops', 'hangs'])(
  'when the application ends during an answer and the runtime %s, the text is kept and the waiting message is sent',
  async (runtime) => {
    first.use({ when: 'mind', reply: { text: 'Fine.' } }, { when: 'count', reply: COUNTING });
    const { id } = await sessions.createSession(workspace.id, { llmConnection: 'first', name: 'Counting' });
    void sessions.sendMessage(id, 'Please count');
    await waitFor(id, 'text_delta');
    if (runtime === 'hangs') {
      const mark = `ZORVA_SESSION_DIR=${getSessionPath(rootPath, id)}`;
      const runtimes = findProcessesWith(mark).filter(({ commandLine }) => commandLine.includes('cli.js'));
      expect(runtimes.map(({ pid }) => process.kill(pid, 'SIGSTOP'))).toContain(true);
    }
    void sessions.sendMessage(id, 'Never mind');
    await eventLoop(); // Waits only this long, because `cleanup` must begin before the interrupted answer has ended.
    await sessions.cleanup();
    start();

    const cut = [expect.stringMatching(/^assistant: one/), 'info: Response interrupted'];
    const said = ['user: Please count', ...cut, 'user: Never mind'];
    expect(await readConversation(id)).toEqual(said);
    expect(events).toEqual([]); // a window must get the conversation before further events
    await waitFor(id, 'complete');
    expect(await readConversation(id)).toEqual([...said, 'assistant: Fine.']);
  },
);

test('a draft is emptied only after the sent text has been saved', async () => {
  first.use({ when: 'Long thought about', reply: { hang: true } });
  const { id } = await sessions.createSession(workspace.id);
  void sessions.sendMessage(id, 'Long thought about');
  while (!events.some(({ type }) => type === 'user_message')) await eventLoop();
  // After this event, a page removes the text from its draft.
  await sessions.setDraft(id, '');
  expect(loadSession(rootPath, id)?.messages).toMatchObject([{ content: 'Long thought about' }]);
});

test('a draft is kept as long as the sent text cannot be saved', async () => {
  first.use({ when: 'Long thought about', reply: { hang: true } });
  const { id } = await sessions.createSession(workspace.id);
  await sessions.setDraft(id, 'Long thought about');
  const file = getSessionFilePath(rootPath, id);
  rmSync(file);
  mkdirSync(join(file, 'full'), { recursive: true });
  void sessions.sendMessage(id, 'Long thought about');
  while (!events.some(({ type }) => type === 'user_message')) await eventLoop();
  await sessions.setDraft(id, '');
  expect(getSessionDraft(id)).toBe('Long thought about');

  rmSync(file, { recursive: true });
  await expect.poll(() => getSessionDraft(id), { timeout: 60_000 }).toBeNull();
  expect(loadSession(rootPath, id)?.messages).toMatchObject([{ content: 'Long thought about' }]);
});

test('a kill during an answer loses at most its last words, and the conversation can continue', async () => {
  first.use({ when: 'count', reply: COUNTING });
  const { id } = await sessions.createSession(workspace.id, { llmConnection: 'first', name: 'Counting' });
  await sessions.sendMessage(id, '!say First');
  await sessions.cleanup(); // so that this process does not write the session any more
  const program = join(homedir(), 'killed.mjs');
  symlinkSync(join(import.meta.dirname, '../../../../../node_modules'), join(homedir(), 'node_modules'), 'junction');
  writeFileSync(
    `${program}.ts`,
    `import { SessionManager } from ${JSON.stringify(join(import.meta.dirname, 'session-manager.ts'))};
    const sessions = new SessionManager(() => {});
    await sessions.sendMessage(${JSON.stringify(id)}, 'Please count');`,
  );
  await bundleForNode(`${program}.ts`, program);
  const child = spawn(process.execPath, [program], { stdio: 'inherit' });
  const stored = () => loadSession(rootPath, id)?.messages.at(-1)?.content;
  await expect.poll(stored, { timeout: 60_000 }).toMatch(/^one two/);
  const words = stored();
  await expect.poll(() => stored()?.length, { timeout: 60_000 }).toBeGreaterThan(words?.length ?? 0);
  child.kill('SIGKILL');
  await once(child, 'exit');

  start();
  await sessions.sendMessage(id, '!say Here I am');
  expect(await readConversation(id)).toEqual([
    'user: !say First',
    'assistant: First',
    'user: Please count',
    expect.stringMatching(/^assistant: one two/),
    'user: !say Here I am',
    'assistant: Here I am',
  ]);
  expect(JSON.stringify(first.requests.at(-1)?.body)).toContain('!say First');
});

test.each([
  { failure: 'a cut stream', text: '!cut' },
  { failure: 'a refusal', text: '!status 400' },
])('after $failure, the session works at the next message', async ({ text }) => {
  const { id } = await sessions.createSession(workspace.id, { llmConnection: 'first' });
  await sessions.sendMessage(id, text);
  await sessions.sendMessage(id, '!say Here I am');
  expect((await readConversation(id)).at(-1)).toBe('assistant: Here I am');
});
