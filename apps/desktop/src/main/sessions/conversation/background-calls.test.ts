import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getSessionPath, loadSession } from '@zorva-agent/shared/sessions';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { afterAll, expect, test } from 'vitest';
import { SessionAgents } from '../agent/agents.ts';
import { prepareConfig, startModel } from '../agent/test-agents.ts';
import { endSessions } from '../lifecycle.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { TestWorkspace } from '../session/test-session.ts';
import { flushSession } from '../storage/persistence.ts';
import { applyAgentEvent } from './agent-events.ts';
import { endShells, killShell, watchBackground } from './background-calls.ts';
import { getSession } from './loading.ts';
import { getTaskOutput } from './task-output.ts';

prepareConfig();
const provider = await startModel('fake');
const workspace = new TestWorkspace();
const { registry } = workspace;

afterAll(async () => {
  registry.all().forEach(endShells);
  await endSessions(registry);
  await provider.close();
});

/** Lets the real runtime run the commands in the background. */
function runInBackground(session: ManagedSession, commands: string[]): Promise<void> {
  return callTools(
    session,
    commands.map((command) => ({ name: 'Bash', input: { command, run_in_background: true } })),
  );
}

async function callTools(
  session: ManagedSession,
  tools: { name: string; input: Record<string, unknown> }[],
): Promise<void> {
  // The fake model finds its reply by this text. The session's id would not be enough, because the runtime's notice of
  // a task's end also contains it.
  const text = `Begin in ${session.id}`;
  provider.use({ when: text, reply: [{ tools }, { text: 'They run' }] });
  const turn = new RunningTurn(session.id, { messageId: 'm', text });
  Object.assign(session, { turn, messagesLoaded: true });
  const agent = await new SessionAgents().getOrCreateAgent(session);
  for await (const event of agent.chat(text)) applyAgentEvent(session, turn, event);
  session.turn = null;
  watchBackground(session);
}

const running = ({ messages }: ManagedSession) => messages.filter(({ toolStatus }) => toolStatus === 'backgrounded');

/** The arguments of the session's running "sleep" commands. */
const sleeping = ({ id, workspace }: ManagedSession) =>
  findProcessesWith(`ZORVA_SESSION_DIR=${getSessionPath(workspace.rootPath, id)}`)
    .flatMap(({ commandLine }) => /^sleep (\d+)$/.exec(commandLine)?.[1] ?? [])
    .toSorted();

test('stopping a shell ends everything that it has started, and nothing else', async () => {
  const fields = { llmConnection: 'fake', permissionMode: 'allow-all' } as const;
  const session = await workspace.addSession('calm-river', fields);
  const other = await workspace.addSession('loud-brook', fields);
  const commands = ['sleep 601', `echo "it's up" && sleep 602`, 'for word in 起動 done\ndo\n\tsleep 603\ndone'];
  await Promise.all([runInBackground(session, [...commands, 'sleep 601 && ls']), runInBackground(other, commands)]);
  await expect.poll(() => sleeping(session)).toEqual(['601', '601', '602', '603']);
  await expect.poll(() => sleeping(other)).toHaveLength(3);

  expect(running(session)).toHaveLength(4);
  for (const { shellId = '', toolInput } of running(session)) {
    if (commands.includes(String(toolInput?.command))) killShell(session, shellId);
  }
  await expect.poll(() => sleeping(session)).toEqual(['601']);
  await expect.poll(() => running(session)).toMatchObject([{ toolInput: { command: 'sleep 601 && ls' } }]);
  expect(sleeping(other)).toEqual(['601', '602', '603']);

  endShells(session);
  await expect.poll(() => sleeping(session)).toEqual([]);
  expect(sleeping(other)).toHaveLength(3);
});

test('the output of a running shell can be read, and of a long output only the end', async () => {
  const session = await workspace.addSession('deep-well', { llmConnection: 'fake', permissionMode: 'allow-all' });
  await runInBackground(session, ['echo 起動しました && sleep 604', 'seq 100000 && sleep 605']);
  const outputOf = (start: string) => {
    const call = running(session).find(({ toolInput }) => String(toolInput?.command).startsWith(start));
    return getTaskOutput(registry.all(), call?.shellId ?? '');
  };
  await expect.poll(() => outputOf('echo')).toBe('起動しました\n');
  await expect.poll(() => outputOf('seq')?.slice(-7)).toBe('100000\n');
  expect(outputOf('seq')).toMatch(/^…\n\d{5}\n/);
  expect(outputOf('nothing')).toBeNull();
});

test('a command that continues after its turn and the application is listed until it ends, and its output is stored', async () => {
  const session = await workspace.addSession('old-oak', { llmConnection: 'fake', permissionMode: 'allow-all' });
  const command = `echo up; until [ -e ~/over ]; do sleep 0.1; done; echo 'down'`;
  await runInBackground(session, [command, `trap '' TERM; echo deaf; while true; do sleep 0.1; done`]);
  await flushSession(session);

  // Puts the session into the state that it has after a restart of the application.
  Object.assign(session, { messages: [], messagesLoaded: false });
  await getSession(registry, session.id);
  expect(session.messages).toMatchObject([{ toolStatus: 'backgrounded' }, { toolStatus: 'backgrounded' }, {}]);
  const [call, deaf] = running(session);
  writeFileSync(join(homedir(), 'over'), '');
  await expect.poll(() => running(session)).toEqual([deaf]);
  // The agent does not know of the end, so the next message has to tell it.
  expect(call).toMatchObject({ toolStatus: 'completed', toolResult: 'up\ndown\n', isUnseen: true });
  expect(getTaskOutput(registry.all(), call?.shellId ?? '')).toBe('up\ndown\n');
  // The output must be stored, because the runtime's own copy may be gone at the next start.
  await flushSession(session);
  const stored = loadSession(session.workspace.rootPath, session.id)?.messages;
  expect(stored?.find(({ id }) => id === call?.id)).toMatchObject({
    toolStatus: 'completed',
    toolResult: 'up\ndown\n',
  });

  killShell(session, deaf?.shellId ?? '');
  expect(running(session)).toEqual([deaf]);
  await expect.poll(() => running(session), { timeout: 10_000 }).toEqual([]);
  expect(deaf?.toolResult).toBe('deaf\n');
});

test('the steps of a sub-agent in the background can be read while it works, and its answer afterwards', async () => {
  const session = await workspace.addSession('far-hill', { llmConnection: 'fake', permissionMode: 'allow-all' });
  const steps = ['expr 6 + 7', 'until [ -e ~/seen ]; do sleep 0.1; done'];
  provider.use({
    when: 'Add up',
    reply: [...steps.map((command) => ({ tool: { name: 'Bash', input: { command } } })), { text: 'Added' }],
  });
  const input = { description: 'Sum', prompt: 'Add up', subagent_type: 'general-purpose', run_in_background: true };
  const turn = callTools(session, [{ name: 'Agent', input }]);
  const output = () => getTaskOutput(registry.all(), running(session)[0]?.taskId ?? '');
  await expect.poll(output).toMatch(/^> Bash \{"command":"expr 6 \+ 7"\}\n\n13\b/);
  writeFileSync(join(homedir(), 'seen'), '');
  await turn;
  await expect.poll(() => running(session)).toEqual([]);
  expect(session.messages.find(({ toolName }) => toolName === 'Task')).toMatchObject({ toolResult: 'Added' });
});
