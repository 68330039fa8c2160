/*
 * Tests that a runtime started ahead of a message answers it, that it is replaced once something
 * it depends on has changed, and that it ends when the preparation is given up. The tests watch
 * real processes: `prepare` waits for a new process id, and `findAnswering` gets the id of the
 * process that ran the model's command, so comparing the two shows which runtime answered. All
 * tests share one fake provider, so requests are counted relative to an earlier number.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, expect, test, vi } from 'vitest';
import { getCredentialManager } from '../../credentials/index.ts';
import { findProcessesWith, isProcessRunning } from '../../utils/index.ts';
import type { RuntimeHooks } from '../backend/types.ts';
import { findStoredConversation } from './stored-conversations.ts';
import { createTestAgent, historyAt, prepareFakeModel, readTurn, type TestAgent } from './test-agent.ts';

const provider = await prepareFakeModel();
afterAll(() => provider.close());

/** Returns the ids of the runtime's processes that work for the session. */
function runtimesOf(folder: string): number[] {
  const processes = findProcessesWith(`ZORVA_SESSION_DIR=${folder}`);
  // Tool servers can inherit the variable too, so the command line tells the runtime apart from
  // them.
  return processes.filter(({ commandLine }) => commandLine.includes('--preload')).map(({ pid }) => pid);
}

/** Asks the model for a command that prints the id of the runtime's process. */
async function findAnswering({ agent }: TestAgent): Promise<number> {
  // The shell replaces `$PPID` with the id of its parent, which is the runtime that carries out
  // the tool call.
  const events = await readTurn(agent.chat('!tool Bash {"command":"echo runtime $PPID"}'));
  const [, pid] = /runtime (\d+)/.exec(JSON.stringify(events.filter(({ type }) => type === 'tool_result'))) ?? [];
  // Without a match this is NaN, which equals no process id, so a comparison with `toBe` fails.
  return Number(pid);
}

/** Returns the id of the runtime that now waits for the session's next message. */
async function prepare({ agent, folder }: TestAgent, reason = 'the runtime'): Promise<number | undefined> {
  // Must be read before the preparation starts, or the new runtime could count as a former one.
  const former = runtimesOf(folder);
  agent.prepare();
  // The list must hold exactly one id, and a new one. With the former list [10], neither [10] nor
  // [10, 12] passes, but [12] does, so this also waits for the old runtime's end.
  const isNew = expect.toSatisfy((pid: number) => !former.includes(pid));
  await expect.poll(() => runtimesOf(folder), { message: reason }).toEqual([isNew]);
  return runtimesOf(folder)[0];
}

/** Waits until the runtime has started. It has then read the secret, and the file with the secret is empty. */
async function untilReady(runtime: number | undefined): Promise<void> {
  await expect.poll(() => readFileSync(`/proc/${runtime}/fd/3`, 'utf8')).toBe('');
  // Leaves the runtime time to send a request or call a hook too early, which the test would then
  // notice.
  await sleep(500);
}

test('a prepared runtime answers the message, and does nothing before it', async () => {
  // Both events share this mock, so the single call expected after the message counts for both
  // together.
  const onHook = vi.fn(async () => ({ continue: true }));
  const buildSdkHooks = () => ({ SessionStart: [{ hooks: [onHook] }], UserPromptSubmit: [{ hooks: [onHook] }] });
  const session = createTestAgent({}, { hookSystem: { buildSdkHooks } });
  const before = provider.requests.length;
  const prepared = await prepare(session);
  await untilReady(prepared);
  // Nothing has changed, so this must keep the runtime. The helper `prepare` would wait in vain
  // for a new id here.
  session.agent.prepare();
  expect(provider.requests).toHaveLength(before);
  expect(onHook).not.toHaveBeenCalled();
  expect(await findAnswering(session)).toBe(prepared);
  expect(onHook).toHaveBeenCalledOnce();

  // A message uses up the prepared runtime, so the next one needs another preparation.
  const next = await prepare(session);
  expect(await findAnswering(session)).toBe(next);
  expect(historyAt(provider, 'runtime')).toHaveLength(7);
  await expect.poll(() => runtimesOf(session.folder)).toEqual([]);
});

test('a prepared runtime is replaced when anything has changed until the message is sent', async () => {
  const workingDirectory = mkdtempSync(join(homedir(), 'project-'));
  execFileSync('git', ['init', '--quiet'], { cwd: workingDirectory });
  // The agent gets this same object each time, so a hook added to it later shows in the next
  // settings.
  const hooks: RuntimeHooks = {};
  const session = createTestAgent({ workingDirectory }, { hookSystem: { buildSdkHooks: () => hooks } });
  const { agent } = session;
  const setKey = (key: string) => getCredentialManager().setLlmApiKey('fake', key);
  await setKey('a wrong key');
  const withWrongKey = await prepare(session);
  // No preparation follows this change, so the outdated key has to be noticed when the message is
  // sent.
  await setKey('key-of-fake');
  const answering = await findAnswering(session);
  // Needed because NaN, the result of a missing answer, would also pass the next check.
  expect(answering).toBeGreaterThan(0);
  expect(answering).not.toBe(withWrongKey);

  const server = { type: 'http', url: 'http://127.0.0.1:9/mcp' } as const;
  const skill = join(session.session.workspaceRootPath, 'skills/tidy');
  // The changes run in this order and add up. The token entry differs from the entry before it
  // only in the header, and the project's file must be written before the agent moves to another
  // folder. The conversation can be found because a message was already answered above.
  const changes: Record<string, () => unknown> = {
    'the model': () => agent.setModel('claude-haiku-4-5'),
    'the thinking level': () => agent.setThinkingLevel('off'),
    'a source': () => agent.setSourceServers({ crm: server }, {}),
    'the token of a source': () => agent.setSourceServers({ crm: { ...server, headers: { Authorization: 'b' } } }, {}),
    'a hook': () => (hooks.Stop = [{ hooks: [async () => ({})], definition: { command: 'ls' } }]),
    'a skill': () => {
      mkdirSync(skill, { recursive: true });
      writeFileSync(join(skill, 'SKILL.md'), '---\nname: tidy\ndescription: Tidies\n---\nSort by date.');
    },
    'a file of the project': () => writeFileSync(join(workingDirectory, 'new.txt'), 'new'),
    'the conversation, by another instance': () =>
      appendFileSync(findStoredConversation(agent.getSessionId() ?? '') ?? '', '\n'),
    'the working folder': () => agent.updateWorkingDirectory(mkdtempSync(join(homedir(), 'project-'))),
    'the runtime, which has died': async () => runtimesOf(session.folder).forEach((pid) => process.kill(pid)),
  };
  let runtime = await prepare(session);
  for (const [what, change] of Object.entries(changes)) {
    await change();
    // Each round compares with the runtime of the round before, and the reason names the change
    // that had no effect.
    runtime = await prepare(session, `replaced after a change of ${what}`);
  }
  expect(await findAnswering(session)).toBe(runtime);
});

test('a message does not wait until git has listed the changes of a very large repository', async () => {
  const workingDirectory = mkdtempSync(join(homedir(), 'project-'));
  // Splits at every space, so no argument may contain one.
  const git = (line: string) => execFileSync('git', line.split(' '), { cwd: workingDirectory });
  // An empty commit moves HEAD without changing a file. The name and email are passed along
  // because git refuses to commit without them.
  const commit = () => git('-c user.name=a -c user.email=a commit --quiet --allow-empty --message=one');
  git('init --quiet');
  commit();
  const programs = mkdtempSync(join(homedir(), 'programs-'));
  // Stalls for `status --porcelain=v2` and hands other calls to the real git. `${PATH#*:}` drops
  // the first folder of PATH, so `/programs:/usr/bin` becomes `/usr/bin`. Otherwise the script
  // would find and start itself again.
  const slowGit = `#!/bin/sh\ncase "$*" in *status*v2*) exec sleep 600;; esac\nPATH=\${PATH#*:} exec git "$@"`;
  writeFileSync(join(programs, 'git'), slowGit, { mode: 0o755 });
  const envOverrides = { PATH: `${programs}:${process.env.PATH}` };
  const session = createTestAgent({ workingDirectory }, { envOverrides });
  const prepared = await prepare(session);
  expect(await findAnswering(session)).toBe(prepared);

  const outdated = await prepare(session);
  // HEAD is compared apart from the list of changed files, so a new commit alone makes the runtime
  // outdated.
  commit();
  expect(await prepare(session)).not.toBe(outdated);
  session.agent.endPreparation();
});

test('a preparation that is given up ends the runtime and its tool servers', async () => {
  const session = createTestAgent();
  const file = join(session.folder, 'server.pid');
  // `exec` keeps the process id, so the id written to the file is also that of the sleeping
  // process.
  const script = `echo $$ > ${file}; exec sleep 600`;
  session.agent.setSourceServers({ local: { type: 'stdio', command: '/bin/sh', args: ['-c', script] } }, {});
  await prepare(session);
  await expect.poll(() => existsSync(file)).toBe(true);
  const server = Number(readFileSync(file, 'utf8'));
  // Shows that the server did run, so that its absence below means it was ended.
  expect(isProcessRunning(server)).toBe(true);
  session.agent.endPreparation();
  await expect.poll(() => [isProcessRunning(server), runtimesOf(session.folder)]).toEqual([false, []]);
});
