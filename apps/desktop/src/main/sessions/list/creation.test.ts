import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LlmProviderType, Workspace, WorkspaceDefaults } from '@zorva-agent/core';
import { addLlmConnection, addWorkspace, ensureConfigDir, saveConfig } from '@zorva-agent/shared/config';
import { getExistingSessionIds, getSessionFamily, sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { SessionEvent } from '../../../shared/session-events.ts';
import type { CreateSessionOptions } from '../../../shared/session.ts';
import { SessionRegistry } from '../session/session-registry.ts';
import { loadStored } from '../session/test-session.ts';
import { createSession, createSubSession } from './creation.ts';
import { deleteSessionCascade } from './deletion.ts';
import { archiveSessionCascade, updateSiblingOrder } from './families.ts';

// Makes the random words in the ids of new sessions always the same. The tests then show that the ids are unique
// anyway.
vi.mock(import('node:crypto'), async (importOriginal) => ({ ...(await importOriginal()), randomInt: () => 0 }));

let workspace: Workspace;
let events: SessionEvent[];
let registry: SessionRegistry;

beforeEach(() => {
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  workspace = addWorkspace({ name: 'Notes', rootPath: join(mkdtempSync(join(homedir(), 'place-')), 'notes') });
  events = [];
  registry = new SessionRegistry((_, event) => events.push(event));
});

function setDefaults(defaults: WorkspaceDefaults): void {
  const config = loadWorkspaceConfig(workspace.rootPath);
  if (config) saveWorkspaceConfig(workspace.rootPath, { ...config, defaults });
}

function addConnection(slug: string, providerType: LlmProviderType, defaultModel?: string): void {
  addLlmConnection({ slug, name: slug, providerType, authType: 'oauth', defaultModel, createdAt: 1 });
}

test('a new session takes each field from the options, else from the workspace, else from the built-in defaults', async () => {
  setDefaults({});
  const plain = await createSession(registry, 'NOTES');
  expect(plain).toMatchObject({ workspace: { id: workspace.id }, permissionMode: 'safe', thinkingLevel: 'think' });
  expect([plain.model, plain.workingDirectory]).toEqual([undefined, undefined]);

  setDefaults({
    permissionMode: 'ask',
    thinkingLevel: 'max',
    enabledSourceSlugs: ['linear'],
    workingDirectory: '/work',
  });
  const usual = await createSession(registry, workspace.id, { workingDirectory: 'user_default' });
  expect(loadStored(usual)).toMatchObject({
    permissionMode: 'ask',
    thinkingLevel: 'max',
    enabledSourceSlugs: ['linear'],
    workingDirectory: '/work',
  });

  const chosen: CreateSessionOptions = {
    name: 'Mine',
    permissionMode: 'allow-all',
    enabledSourceSlugs: [],
    model: 'haiku',
    llmConnection: 'other',
    hidden: true,
    isFlagged: true,
    labels: ['a'],
    sessionStatus: 'todo',
  };
  const special = await createSession(registry, workspace.id, { ...chosen, workingDirectory: 'none' });
  expect(loadStored(special)).toMatchObject(chosen);
  expect(special.workingDirectory).toBeUndefined();
  expect(registry.all()).toEqual([plain, usual, special]);
  expect(events).toEqual([]);
  await expect(createSession(registry, 'none')).rejects.toThrow('Workspace none not found');
});

test('a new session is written in one write', async () => {
  const saves = vi.spyOn(sessionPersistenceQueue, 'enqueue');
  const session = await createSession(registry, workspace.id, { agentSlug: 'scout' });
  expect(saves).toHaveBeenCalledOnce();
  expect(loadStored(session)).toMatchObject({ agentSlug: 'scout', thinkingLevel: 'think', messages: [] });
});

test('sessions of two workspaces have different ids, even with the same random words', async () => {
  const other = addWorkspace({ name: 'Other', rootPath: join(mkdtempSync(join(homedir(), 'place-')), 'other') });
  const sessions = [await createSession(registry, workspace.id), await createSession(registry, other.id)];
  expect(registry.all()).toEqual(sessions);
});

test.each([
  ['openai', 'claude-sonnet-4-6', 'gpt-5.3-codex', 'gpt-5.3-codex'],
  ['anthropic', 'gpt-5.3-codex', 'claude-sonnet-4-6', 'claude-sonnet-4-6'],
  ['anthropic', 'gpt-5.3-codex', undefined, 'gpt-5.3-codex'],
  ['anthropic', 'qwen3-coder', 'claude-sonnet-4-6', 'claude-sonnet-4-6'],
  ['anthropic', 'claude-opus-4-1', 'claude-sonnet-4-6', 'claude-opus-4-1'],
  ['copilot', 'gpt-5.3-codex', 'gpt-5', 'gpt-5.3-codex'],
] as const)('on a connection to %s, %s with the default %s becomes %s', async (type, model, defaultModel, used) => {
  addConnection('first', 'anthropic');
  addConnection('own', type, defaultModel);
  expect(await createSession(registry, workspace.id, { llmConnection: 'own', model })).toMatchObject({ model: used });
});

test.each([
  ['anthropic_compat', ['qwen3-coder'], 'haiku', 'qwen3-coder'],
  ['anthropic_compat', ['vendor/claude-opus-4.6', 'vendor/claude-haiku-4.5'], 'haiku', 'vendor/claude-haiku-4.5'],
  ['openai_compat', ['qwen3-coder'], 'gpt-5.3-codex', 'qwen3-coder'],
] as const)('at an endpoint of type %s that has %j, %s becomes %s', async (providerType, models, model, used) => {
  const endpoint = { providerType, authType: 'api_key_with_endpoint' } as const;
  addLlmConnection({
    slug: 'own',
    name: 'Own',
    ...endpoint,
    models: [...models],
    defaultModel: models[0],
    createdAt: 1,
  });
  expect(await createSession(registry, workspace.id, { model })).toMatchObject({ model: used });
});

describe('a sub-session', () => {
  test('inherits the settings of its parent, and cannot have sub-sessions itself', async () => {
    const options: CreateSessionOptions = {
      permissionMode: 'ask',
      enabledSourceSlugs: ['linear'],
      model: 'haiku',
      llmConnection: 'own',
      workingDirectory: '/work',
    };
    addConnection('own', 'anthropic');
    const parent = await createSession(registry, workspace.id, options);
    const child = await createSubSession(registry, workspace.id, parent.id, { name: 'Child', isFlagged: true });
    const own = { name: 'Child', isFlagged: true, parentSessionId: parent.id };
    expect(loadStored(child)).toMatchObject({ ...options, ...own });
    expect(events).toEqual([{ type: 'session_created', sessionId: child.id, parentSessionId: parent.id }]);

    await expect(createSubSession(registry, workspace.id, child.id)).rejects.toThrow('max 1 level');
    await expect(createSubSession(registry, workspace.id, 'gone')).rejects.toThrow('Parent session not found: gone');
  });

  test('is deleted too when its parent is deleted while it is being created', async () => {
    const parent = await createSession(registry, workspace.id);
    const child = createSubSession(registry, workspace.id, parent.id);
    await deleteSessionCascade(registry, parent);
    await expect(child).rejects.toThrow('Parent session not found');
    expect(registry.all()).toEqual([]);
    expect(getExistingSessionIds(workspace.rootPath)).toEqual(new Set());
  });

  test('keeps the order that the user chose, and is archived with its parent', async () => {
    const parent = await createSession(registry, workspace.id);
    const a = await createSubSession(registry, workspace.id, parent.id);
    const b = await createSubSession(registry, workspace.id, parent.id);
    const c = await createSubSession(registry, workspace.id, parent.id);
    const send = vi.spyOn(registry, 'sendToWorkspace');
    await updateSiblingOrder(registry, []);
    await updateSiblingOrder(registry, ['gone', a.id]);
    expect(send.mock.calls).toEqual([]);
    await updateSiblingOrder(registry, [c.id, a.id, b.id]);
    expect(send.mock.calls).toEqual([[workspace.id, { type: 'sessions_reordered' }]]);
    expect(getSessionFamily(workspace.rootPath, a.id)?.siblings.map(({ id }) => id)).toEqual([c.id, b.id]);

    events.length = 0;
    expect(await archiveSessionCascade(registry, parent)).toEqual({ count: 4 });
    expect([parent, a, b, c].every((session) => loadStored(session)?.isArchived)).toBe(true);
    expect(events).toEqual([{ type: 'session_archived_cascade', sessionId: parent.id, count: 4 }]);
  });
});
