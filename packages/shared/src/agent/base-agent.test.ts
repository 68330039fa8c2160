import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AgentEvent, BasePermissionRequest } from '@zorva-agent/core';
import { beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { ensureConfigDir } from '../config/index.ts';
import { ensureDefaultPermissions } from '../permissions/index.ts';
import type { AgentEventStream, BackendConfig, TurnRequest } from './backend/types.ts';
import { BaseAgent } from './base-agent.ts';
import { extractSkillContent } from './core/skill-content.ts';
import { getPermissionMode } from './mode-manager.ts';

const workspace = { id: 'w', name: 'W', rootPath: '', createdAt: 1 };

beforeAll(() => {
  ensureConfigDir();
  ensureDefaultPermissions();
  workspace.rootPath = mkdtempSync(join(homedir(), 'workspace-'));
});

/**
 * An agent whose model calls one tool. The small model always answers "Build it", or with a very long text if the
 * prompt contains "long".
 */
class OneToolAgent extends BaseAgent {
  async *runTurn({ message: toolName }: TurnRequest): AgentEventStream {
    const input = { command: 'make build' };
    const judgement = this.permissionManager.evaluateToolCall(toolName, input);
    const covers = judgement.kind === 'ask' ? judgement.covers : [];
    const isAllowed = await this.toolJudge.ask({ requestId: 'perm-1', toolName, description: 'Build', input, covers });
    yield { type: 'info', message: isAllowed ? 'ran' : 'refused' };
    yield { type: 'complete' };
  }
  forceAbort = () => this.toolJudge.refuseQuestions();
  abort = async () => this.toolJudge.refuseQuestions();
  runMiniCompletion = async (prompt: string) => (prompt.includes('long') ? 'x'.repeat(100) : ' Build it ');
  queryLlm = async () => ({ text: '' });
  recover = (outgoing = '') => {
    this.recoverConversation(outgoing);
    return this.conversation.recoveryContext;
  };
  needsToAsk = () => this.permissionManager.evaluateToolCall('Bash', { command: 'make build' }).kind;
  judge = (id: string, name: string, input: unknown, cwd = workspace.rootPath) =>
    this.toolJudge.judge(id, name, input, cwd);
}

function createAgent(config: Partial<BackendConfig> = {}): OneToolAgent {
  const agent = new OneToolAgent({ provider: 'anthropic', workspace, ...config }, 'some-model');
  onTestFinished(() => agent.destroy());
  return agent;
}

async function collect(stream: AgentEventStream): Promise<AgentEvent[]> {
  const events: AgentEvent[] = [];
  for await (const event of stream) events.push(event);
  return events;
}

describe('a question to the user', () => {
  const ran = [{ type: 'info', message: 'ran' }, { type: 'complete' }];
  const refused = [{ type: 'info', message: 'refused' }, { type: 'complete' }];

  test('waits for its own answer, and "always" makes the next one unnecessary', async () => {
    const agent = createAgent({ session: { ...session('asking'), permissionMode: 'ask' } });
    const asked = new Promise<BasePermissionRequest>((resolve) => (agent.onPermissionRequest = resolve));
    const events = collect(agent.chat('Bash'));
    expect((await asked).requestId).toBe('perm-1');
    agent.respondToPermission('perm-2', true);
    expect(agent.needsToAsk()).toBe('ask');
    agent.respondToPermission('perm-1', true, true);
    expect(await events).toEqual(ran);
    expect(agent.needsToAsk()).toBe('allow');
  });

  test('is answered "no" when the turn is stopped, the agent ends, or no callback is set', async () => {
    for (const end of [(agent: OneToolAgent) => agent.forceAbort(), (agent: OneToolAgent) => agent.destroy()]) {
      const agent = createAgent();
      const asked = new Promise<BasePermissionRequest>((resolve) => (agent.onPermissionRequest = resolve));
      const events = collect(agent.chat('Bash'));
      await asked;
      end(agent);
      expect(await events).toEqual(refused);
    }
    expect(await collect(createAgent().chat('Bash'))).toEqual(refused);
  });
});

test('a "yes" allows only one call, also when a model gives two calls the same id', async () => {
  const agent = createAgent({ session: { ...session('twins'), permissionMode: 'ask' } });
  const asked: string[] = [];
  agent.onPermissionRequest = ({ requestId }) => asked.push(requestId);
  const ask = (command: string) => agent.judge('perm-1', 'Bash', { command });
  const calls = [ask('make'), ask('rm -rf x')];
  agent.respondToPermission('perm-1', true);
  calls.push(ask('rm x'));
  agent.respondToPermission('perm-1', true);
  for (const requestId of asked) agent.respondToPermission(requestId, false);
  expect(await Promise.all(calls)).toMatchObject([{ kind: 'ready' }, { kind: 'refuse' }, { kind: 'refuse' }]);
  expect(new Set(asked).size).toBe(3);
});

test('"always" covers the call in question, also when another call has come from another folder meanwhile', async () => {
  const agent = createAgent({ session: { ...session('two-folders'), permissionMode: 'ask' } });
  const asked = (agent.onPermissionRequest = vi.fn());
  // This folder has settings for npm, so "always" allows an npm command there only once.
  const project = join(workspace.rootPath, 'npm-project');
  mkdirSync(project);
  writeFileSync(join(project, '.npmrc'), '');
  const build = (id: string) => agent.judge(id, 'Bash', { command: 'npm ls && make' });
  const first = build('perm-1');
  await agent.judge('perm-2', 'Bash', { command: 'ls' }, project);
  agent.respondToPermission('perm-1', true, true);
  await first;
  const second = build('perm-3');
  agent.respondToPermission('perm-3', false);
  expect(await second).toMatchObject({ kind: 'ready' });
  expect(asked).toHaveBeenCalledOnce();
});

test('"always" also answers the questions that it covers and that are already waiting', async () => {
  const agent = createAgent({ session: { ...session('waiting'), permissionMode: 'ask' } });
  const resolved: string[] = [];
  agent.onPermissionRequest = () => {};
  agent.onPermissionResolved = (id) => resolved.push(id);
  const calls = ['make a', 'make b', 'rm c', 'rm d'].map((command, index) =>
    agent.judge(`perm-${index}`, 'Bash', { command }),
  );
  await vi.waitFor(() => expect(agent.hasOpenQuestions).toBe(true));
  agent.respondToPermission('perm-0', true, true);
  expect(resolved).toEqual(['perm-0', 'perm-1']);
  agent.respondToPermission('perm-2', true, true); // covers only itself
  expect(resolved).toEqual(['perm-0', 'perm-1', 'perm-2']);
  agent.respondToPermission('perm-3', false);
  expect((await Promise.all(calls)).map(({ kind }) => kind)).toEqual(['ready', 'ready', 'ready', 'refuse']);
});

test('Explore mode does not ask for a better version of a protected file', async () => {
  const agent = createAgent({ session: { ...session('explorer'), permissionMode: 'safe' } });
  const write = { file_path: join(workspace.rootPath, 'permissions.json'), content: '{' };
  const reason = expect.stringContaining('For plans, write to: ');
  expect(await agent.judge('perm-1', 'Write', write)).toEqual({ kind: 'refuse', reason });
});

function session(id: string) {
  return { id, workspaceRootPath: workspace.rootPath, createdAt: 1 };
}

test('the mode is the session’s or the application’s default, and every change is reported', () => {
  expect(createAgent({ session: session('new') }).getPermissionMode()).toBe('safe');
  const agent = createAgent({ session: { ...session('old'), permissionMode: 'allow-all' } });
  const told = (agent.onPermissionModeChange = vi.fn());
  expect(agent.cyclePermissionMode()).toBe('safe');
  expect(told.mock.calls).toEqual([['safe']]);
  agent.destroy();
  expect(getPermissionMode('old')).toBe('ask');
});

test('a lost conversation starts again with the latest messages', () => {
  const onSdkSessionIdCleared = vi.fn();
  const agent = createAgent({
    session: { ...session('lost'), sdkSessionId: 'sdk-1' },
    onSdkSessionIdCleared,
    getRecoveryMessages: () => [{ type: 'user', content: 'Hello' }],
  });
  expect(agent.getSessionId()).toBe('sdk-1');
  expect(agent.recover()).toContain('[User]: Hello');
  expect(agent.getSessionId()).toBeNull();
  expect(onSdkSessionIdCleared).toHaveBeenCalledOnce();
  expect(createAgent().recover()).toBeNull();
  expect(agent.recover('Hello\n\nAre you there?')).toBeNull();
});

test('a title is a short line or nothing', async () => {
  const agent = createAgent();
  expect(await agent.generateTitle('Please build')).toBe('Build it');
  expect(await agent.regenerateTitle(['a long story'], 'Done')).toBeNull();
});

test('the instructions of mentioned skills are separate from the message', () => {
  const text = '---\nname: Tidy\ndescription: Tidies up\n---\nTidy up.';
  mkdirSync(join(workspace.rootPath, 'skills/tidy'), { recursive: true });
  writeFileSync(join(workspace.rootPath, 'skills/tidy/SKILL.md'), text);
  const scope = { workspaceRootPath: workspace.rootPath };
  const skillContents = [`<skill name="tidy">\n${text}\n</skill>`];
  expect(extractSkillContent('[skill:tidy] now\n  [file:a.ts], and [skill:gone]', scope)).toEqual({
    skillContents,
    cleanMessage: 'now\n  [file:a.ts], and [skill:gone]',
  });
  expect(extractSkillContent('[skill:w:tidy]', scope)).toEqual({
    skillContents,
    cleanMessage: 'Follow the skill instructions above.',
  });
  expect(extractSkillContent('[skill:tidy]', { ...scope, skillSlugs: ['other'] }).skillContents).toEqual([]);
});
