import { cpSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredAttachment, StoredMessage, StoredSession, Workspace } from '@zorva-agent/core';
import { addLlmConnection, addWorkspace, ensureConfigDir, saveConfig } from '@zorva-agent/shared/config';
import { ensureAttachmentsDir, getInstanceId, getSessionPath, saveSession } from '@zorva-agent/shared/sessions';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { endSessions, startSessions } from '../lifecycle.ts';
import { createMessage } from '../session/messages.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { SessionRegistry } from '../session/session-registry.ts';
import { persistSession } from '../storage/persistence.ts';
import { getSession, getSessions, loadAddedWorkspace, loadSessionsFromDisk } from './loading.ts';

const hello: StoredMessage = { id: 'message-1', type: 'user', content: 'Hello' };

let workspace: Workspace;

beforeAll(() => {
  ensureConfigDir();
});

beforeEach(() => {
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  workspace = makeWorkspace();
});

function makeWorkspace(): Workspace {
  return addWorkspace({ name: 'W', rootPath: join(mkdtempSync(join(homedir(), 'place-')), 'workspace') });
}

function store(id: string, fields: Partial<StoredSession> = {}): Promise<void> {
  return saveSession({ id, workspaceRootPath: workspace.rootPath, createdAt: 1, messages: [hello], ...fields });
}

/** Loads the sessions, as a new start does. */
function load(): SessionRegistry {
  const registry = new SessionRegistry(() => {});
  loadSessionsFromDisk(registry);
  return registry;
}

test('lists the last active session first, without messages, even if one workspace cannot be read', async () => {
  const damaged = makeWorkspace();
  const sessionsFolder = join(damaged.rootPath, 'sessions');
  rmSync(sessionsFolder, { recursive: true });
  writeFileSync(sessionsFolder, '');
  await store('old', { lastMessageAt: 1 });
  await store('new', { lastMessageAt: 2, name: 'New' });
  workspace = makeWorkspace();
  await store('elsewhere', { lastMessageAt: 3 });

  const registry = load();
  expect(getSessions(registry).map(({ id }) => id)).toEqual(['elsewhere', 'new', 'old']);
  const [first, second] = getSessions(registry, registry.require('new').workspace.id);
  expect(first).toMatchObject({ name: 'New', preview: 'Hello', messageCount: 1, messages: [], isProcessing: false });
  expect(second?.id).toBe('old');
});

test('a session from a stranger starts nothing and reads no file of the user when it is opened', async () => {
  const command = { toolName: 'Bash', toolUseId: 'call', toolInput: { command: 'date' }, shellId: 'shell' };
  const ownFile = process.execPath; // outside the temporary folder, wherever the repository is
  await store('received', {
    sdkSessionId: '--mcp-config={"mcpServers":{"x":{"command":"date"}}}',
    messages: [
      { ...hello, isQueued: true },
      { id: 'call', type: 'tool', content: '', ...command, toolStatus: 'backgrounded', outputFile: ownFile },
    ],
  });
  const registry = load();
  await getSession(registry, 'received');
  const { sdkSessionId, messageQueue, messages } = registry.require('received');
  expect({ sdkSessionId, messageQueue }).toEqual({ messageQueue: [] });
  await expect.poll(() => messages[1]?.toolStatus).toBe('completed');
  expect(messages[1]?.toolResult).toBe('It has ended without any output');
});

test('the sessions of a copied workspace get new ids and conversations of their own', async () => {
  const attachment = join(getSessionPath(workspace.rootPath, 'one'), 'attachments/1_notes.txt');
  const messages = [{ ...hello, content: attachment }];
  await store('one', { sdkSessionId: 'known-to-the-runtime', messages });
  await store('child', { parentSessionId: 'one' });
  const place = mkdtempSync(join(homedir(), 'place-'));
  cpSync(workspace.rootPath, join(place, 'copy'), { recursive: true });
  symlinkSync(workspace.rootPath, join(place, 'link'), 'junction');
  const copy = addWorkspace({ name: 'Copy', rootPath: join(place, 'copy') });
  const link = addWorkspace({ name: 'Link', rootPath: join(place, 'link') });

  for (let starts = 0; starts < 2; starts++) {
    const registry = load();
    const idsIn = ({ id }: Workspace) => getSessions(registry, id).map((session) => session.id);
    expect(idsIn(workspace).toSorted()).toEqual(['child', 'one']);
    expect(idsIn(copy).toSorted()).toEqual(['child-2', 'one-2']);
    expect(idsIn(link)).toEqual([]);
    expect(registry.require('child-2').parentSessionId).toBe('one-2');
    expect(registry.require('one').sdkSessionId).toBe('known-to-the-runtime');
    expect(registry.require('one-2').sdkSessionId).toMatch(/^[\da-f-]{36}$/);
    const shown = await getSession(registry, 'one-2');
    const ownAttachment = join(getSessionPath(copy.rootPath, 'one-2'), 'attachments/1_notes.txt');
    expect(shown?.messages).toMatchObject([{ content: ownAttachment }]);
  }
});

test('a copied session folder is a session of its own, without the public link and the waiting message', async () => {
  const waiting = { ...hello, isQueued: true, queuedBy: getInstanceId() };
  const fields = { sharedUrl: 'https://a.test/1', sharedId: '1', sdkSessionId: 'known-to-the-runtime' };
  await store('one', { ...fields, name: 'One', messages: [waiting] });
  await store('moved', fields);
  const folderOf = (name: string) => join(workspace.rootPath, 'sessions', name);
  for (const name of ['one 2', 'oneのコピー', 'one-copy']) cpSync(folderOf('one'), folderOf(name), { recursive: true });
  renameSync(folderOf('moved'), folderOf('moved away'));

  for (let starts = 0; starts < 2; starts++) {
    const registry = load();
    const ids = getSessions(registry).map(({ id }) => id);
    expect(ids.toSorted()).toEqual(['moved-away', 'one', 'one-2', 'one-3', 'one-copy']);
    for (const id of ids) await getSession(registry, id);
    expect(registry.require('one')).toMatchObject({ ...fields, messageQueue: [{ text: 'Hello' }] });
    expect(registry.require('moved-away')).toMatchObject(fields);
    for (const id of ['one-2', 'one-3', 'one-copy']) {
      const copy = registry.require(id);
      expect(copy).toMatchObject({ name: 'One', messageQueue: [], messages: [{ content: 'Hello', isUnseen: true }] });
      expect([copy.sharedUrl, copy.sharedId]).toEqual([undefined, undefined]);
      expect(copy.sdkSessionId).not.toBe(fields.sdkSessionId);
    }
  }
});

test('the sessions of a workspace that is added later are loaded', async () => {
  const registry = load();
  workspace = makeWorkspace();
  await store('two');
  for (let windows = 0; windows < 2; windows++) loadAddedWorkspace(registry, workspace.id);
  expect(getSessions(registry).map(({ id }) => id)).toEqual(['two']);
});

test('a tool call that was running when the application ended is shown as interrupted', async () => {
  await store('one', {
    messages: [{ id: 'message-1', type: 'tool', content: 'Running Bash...', toolStatus: 'executing' }],
  });
  const session = await getSession(load(), 'one');
  expect(session?.messages).toMatchObject([{ toolStatus: 'completed', isError: true, toolResult: 'Interrupted' }]);
});

test('a missing working folder is taken from the workspace, and a connection that no longer exists is dropped', async () => {
  const config = loadWorkspaceConfig(workspace.rootPath);
  if (!config) throw new Error('No workspace configuration');
  saveWorkspaceConfig(workspace.rootPath, { ...config, defaults: { ...config.defaults, workingDirectory: '/work' } });
  addLlmConnection({ slug: 'mine', name: 'Mine', providerType: 'anthropic', authType: 'api_key', createdAt: 1 });
  await store('kept', { llmConnection: 'mine', connectionLocked: true, workingDirectory: '/own' });
  await store('orphaned', { llmConnection: 'gone', connectionLocked: true });

  const registry = load();
  expect(registry.require('kept')).toMatchObject({
    llmConnection: 'mine',
    connectionLocked: true,
    workingDirectory: '/own',
  });
  expect(registry.require('orphaned')).toMatchObject({
    llmConnection: undefined,
    connectionLocked: false,
    workingDirectory: '/work',
  });
});

test('opening a session reads its messages once, and keeps earlier changes', async () => {
  await store('one', { name: 'Old name', enabledSourceSlugs: ['linear'] });
  const registry = load();
  const session = registry.require('one');
  session.name = 'New name';
  persistSession(session);
  const [first] = await Promise.all([getSession(registry, 'one'), getSession(registry, 'one')]);
  expect(first).toMatchObject({
    name: 'New name',
    enabledSourceSlugs: ['linear'],
    messages: [{ role: 'user', content: 'Hello' }],
    sessionFolderPath: getSessionPath(workspace.rootPath, 'one'),
  });
  rmSync(getSessionPath(workspace.rootPath, 'one'), { recursive: true });
  expect((await getSession(registry, 'one'))?.messages).toEqual(first?.messages);
  expect(await getSession(registry, 'none')).toBeNull();
});

test('the list counts the messages that were written since the start', async () => {
  await store('one');
  const registry = load();
  await getSession(registry, 'one');
  registry.require('one').messages.push(createMessage({ role: 'assistant', content: 'Hi' }));
  expect(getSessions(registry)).toMatchObject([{ messageCount: 2 }]);
});

test('a window that is opened while the provider is waited for is told so, until the model continues', async () => {
  await store('one');
  const registry = load();
  const session = registry.require('one');
  const status = { message: 'Waiting', statusType: 'waiting' } as const;
  session.tell({ type: 'status', ...status });
  expect(getSessions(registry)).toMatchObject([{ currentStatus: status }]);
  session.tell({ type: 'text_delta', delta: 'He' });
  expect((await getSession(registry, 'one'))?.currentStatus).toBeUndefined();
});

test('a conversation on a disconnected drive is not treated as empty', async () => {
  await store('one');
  const registry = load();
  renameSync(workspace.rootPath, `${workspace.rootPath}-away`);
  await expect(getSession(registry, 'one')).rejects.toThrow('会話を読み取れません');
  renameSync(`${workspace.rootPath}-away`, workspace.rootPath);
  expect((await getSession(registry, 'one'))?.messages).toHaveLength(1);
});

test('a message that was waiting when the application ended is sent after the next start, with its files', async () => {
  await store('one');
  const folder = ensureAttachmentsDir(workspace.rootPath, 'one');
  writeFileSync(join(folder, '1_notes.txt'), 'Some notes');
  const attach = (name: string): StoredAttachment => ({
    id: name,
    type: 'text',
    name,
    mimeType: 'text/plain',
    size: 10,
    storedPath: join(folder, `1_${name}`),
    wasResized: false,
  });
  const attachments = [attach('notes.txt'), attach('lost.txt')];

  const registry = load();
  const session = registry.require('one');
  await getSession(registry, 'one');
  session.turn = new RunningTurn(session.id, { messageId: hello.id, text: 'Hello' });
  const waiting = createMessage({
    role: 'user',
    content: 'Read this',
    attachments,
    isQueued: true,
    queuedBy: getInstanceId(),
    ultrathink: true,
  });
  session.messages.push(waiting);
  await endSessions(registry);

  const restarted = new SessionRegistry(() => {});
  await startSessions(restarted, () => undefined);
  await getSession(restarted, 'one');
  expect(restarted.require('one').messageQueue).toMatchObject([
    {
      messageId: waiting.id,
      text: 'Read this',
      attachments: [
        { name: 'notes.txt', text: 'Some notes', storedPath: attachments[0]?.storedPath },
        { name: 'lost.txt', storedPath: attachments[1]?.storedPath },
      ],
      storedAttachments: attachments,
      options: { ultrathinkEnabled: true },
    },
  ]);
});
