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
async function runInBackground(session: ManagedSession, commands: string[]): Promise<void> {
  const tools = commands.map((command) => ({ name: 'Bash', input: { command, run_in_background: true } }));
  provider.use({ when: session.id, reply: [{ tools }, { text: 'They run' }] });
  const turn = { outgoing: { messageId: 'm', text: session.id }, isStopRequested: false, isAuthRetry: false };
  Object.assign(session, { turn, messagesLoaded: true });
  const agent = await new SessionAgents(registry, () => {}).getOrCreateAgent(session);
  for await (const event of agent.chat(session.id)) applyAgentEvent(registry, session, turn, event);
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
