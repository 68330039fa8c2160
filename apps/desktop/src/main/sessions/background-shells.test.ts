import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { afterAll, expect, test } from 'vitest';
import { applyAgentEvent } from './agent-events.ts';
import { SessionAgents } from './agents.ts';
import { endShells, killShell } from './background-shells.ts';
import { endSessions } from './lifecycle.ts';
import type { ManagedSession } from './managed-session.ts';
import { getTaskOutput } from './task-output.ts';
import { prepareConfig, startModel } from './test-agents.ts';
import { TestWorkspace } from './test-session.ts';

prepareConfig();
const provider = await startModel('fake');
const workspace = new TestWorkspace();
const { registry, events } = workspace;

afterAll(async () => {
  await Promise.all(registry.all().map(endShells));
  await endSessions(registry);
  await provider.close();
});

/** Has the real runtime leave them in the background. */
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
  // Not the id alone: that is also in the runtime's notice of a task's end.
  const text = `Begin in ${session.id}`;
  provider.use({ when: text, reply: [{ tools }, { text: 'They run' }] });
  const turn = { outgoing: { messageId: 'm', text }, isStopRequested: false, isAuthRetry: false };
  Object.assign(session, { turn, messagesLoaded: true });
  const agent = await new SessionAgents(registry, () => {}).getOrCreateAgent(session);
  for await (const event of agent.chat(text)) applyAgentEvent(registry, session, turn, event);
  session.turn = null;
}

/** What the session's "sleep" commands are to sleep. */
const sleeping = ({ id, workspace }: ManagedSession) =>
  findProcessesWith(`ZORVA_SESSION_DIR=${getSessionPath(workspace.rootPath, id)}`)
    .flatMap(({ commandLine }) => /^sleep (\d+)$/.exec(commandLine)?.[1] ?? [])
    .toSorted();

test('a shell ends with all that it has started, and nothing else does', async () => {
  const fields = { llmConnection: 'fake', permissionMode: 'allow-all' } as const;
  const session = await workspace.addSession('calm-river', fields);
  const other = await workspace.addSession('loud-brook', fields);
  const commands = ['sleep 601', `echo "it's up" && sleep 602`, 'for word in 起動 done\ndo\n\tsleep 603\ndone'];
  await Promise.all([runInBackground(session, [...commands, 'sleep 601 && ls']), runInBackground(other, commands)]);
  await expect.poll(() => sleeping(session)).toEqual(['601', '601', '602', '603']);
  await expect.poll(() => sleeping(other)).toHaveLength(3);

  for (const [shellId, command] of session.backgroundShellCommands) {
    if (!commands.includes(command)) continue;
    killShell(registry, session, shellId);
    expect(events.at(-1)).toEqual({ type: 'shell_killed', shellId, sessionId: session.id });
  }
  await expect.poll(() => sleeping(session)).toEqual(['601']);
  expect(sleeping(other)).toEqual(['601', '602', '603']);

  await endShells(session);
  await expect.poll(() => sleeping(session)).toEqual([]);
  expect(sleeping(other)).toHaveLength(3);
});

test('what a shell has put out can be read while it runs, and of a long output the end', async () => {
  const session = await workspace.addSession('deep-well', { llmConnection: 'fake', permissionMode: 'allow-all' });
  await runInBackground(session, ['echo 起動しました && sleep 604', 'seq 100000 && sleep 605']);
  const outputOf = (start: string) => {
    const [shellId = ''] = [...session.backgroundShellCommands].find(([, command]) => command.startsWith(start)) ?? [];
    return getTaskOutput(registry.all(), shellId);
  };
  await expect.poll(() => outputOf('echo')).toBe('起動しました\n');
  await expect.poll(async () => (await outputOf('seq'))?.slice(-7)).toBe('100000\n');
  expect(await outputOf('seq')).toMatch(/^…\n\d{5}\n/);
  expect(await outputOf('nothing')).toBeNull();
});

test('what a sub-agent in the background has done so far can be read', async () => {
  const session = await workspace.addSession('far-hill', { llmConnection: 'fake', permissionMode: 'allow-all' });
  const steps = ['expr 6 + 7', 'until [ -e ~/seen ]; do sleep 0.1; done'];
  provider.use({
    when: 'Add up',
    reply: [...steps.map((command) => ({ tool: { name: 'Bash', input: { command } } })), { text: 'Added' }],
  });
  const input = { description: 'Sum', prompt: 'Add up', subagent_type: 'general-purpose', run_in_background: true };
  const turn = callTools(session, [{ name: 'Agent', input }]);
  const output = () => getTaskOutput(registry.all(), [...session.backgroundCalls.keys()][0] ?? '');
  await expect.poll(output).toMatch(/^> Bash \{"command":"expr 6 \+ 7"\}\n\n13\b/);
  writeFileSync(join(homedir(), 'seen'), '');
  await turn;
});
