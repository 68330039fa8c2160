/*
 * Checks that changing a session's settings updates the stored file, the events for the windows
 * and the running agent together. Before each test the config is written anew with two
 * connections, and a session is added that uses one of them. The first test sends commands through
 * the same entry point for each kind of change, while the others call the connection and model
 * functions directly.
 */
import { addLlmConnection, ensureConfigDir, saveConfig } from '@zorva-agent/shared/config';
import { beforeEach, expect, test } from 'vitest';
import type { ChangeCommand } from '../../../shared/session-commands.ts';
import { applyCommand } from '../commands.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { conversation, loadStored, TestAgent, TestWorkspace } from '../session/test-session.ts';
import { setSessionConnection, updateSessionModel } from './metadata.ts';

let workspace: TestWorkspace;
let registry: SessionRegistry;
let session: ManagedSession;

beforeEach(async () => {
  ensureConfigDir();
  // Replaces the config of the previous test, so that the two connections below are added to a
  // config that names none.
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  const connection = { name: 'Mine', providerType: 'anthropic', authType: 'api_key', createdAt: 1 } as const;
  addLlmConnection({ ...connection, slug: 'mine', defaultModel: 'model-of-mine' });
  addLlmConnection({ ...connection, slug: 'other', defaultModel: 'model-of-other' });
  workspace = new TestWorkspace();
  registry = workspace.registry;
  session = await workspace.addSession('one', { llmConnection: 'other', model: 'chosen' });
});

test('each change is saved before the windows are told, and keeps a conversation that was not loaded', async () => {
  const context = { registry, sendMessage: async () => {}, createHeadlessAgent: async () => new TestAgent(session) };
  // Returns the stored session and the events of this one command. Taking the events out with
  // `splice(0)` empties the list for the next command. Nothing is flushed here, so the file must
  // be written by the time the command resolves.
  const change = async (command: ChangeCommand) => {
    await applyCommand(context, session, command);
    // The session's messages were not loaded, so a save that wrote the list in memory would lose
    // them.
    expect(loadStored(session)?.messages).toEqual(conversation);
    return [loadStored(session), workspace.events.splice(0)];
  };
  const event = (type: string, fields = {}) => [{ type, sessionId: 'one', ...fields }];
  expect(await change({ type: 'flag' })).toMatchObject([{ isFlagged: true }, event('session_flagged')]);
  expect(await change({ type: 'unflag' })).toMatchObject([{ isFlagged: false }, event('session_unflagged')]);
  expect(await change({ type: 'archive' })).toMatchObject([
    { isArchived: true, archivedAt: expect.any(Number) },
    event('session_archived'),
  ]);
  expect(await change({ type: 'unarchive' })).toMatchObject([{ isArchived: false }, event('session_unarchived')]);
  // Needs its own check, because `toMatchObject` ignores additional fields.
  expect(loadStored(session)).not.toHaveProperty('archivedAt');
  expect(await change({ type: 'setSessionStatus', state: 'done' })).toMatchObject([
    { sessionStatus: 'done' },
    event('session_status_changed', { sessionStatus: 'done' }),
  ]);
  expect(await change({ type: 'rename', name: 'New' })).toMatchObject([
    { name: 'New' },
    event('title_generated', { title: 'New' }),
  ]);
  expect(await change({ type: 'setLabels', labels: ['work'] })).toMatchObject([
    { labels: ['work'] },
    event('labels_changed', { labels: ['work'] }),
  ]);
  expect(await change({ type: 'setPermissionMode', mode: 'allow-all' })).toMatchObject([
    { permissionMode: 'allow-all' },
    event('permission_mode_changed', { permissionMode: 'allow-all' }),
  ]);
});

test('a connection can be chosen only before the first message, and only if it exists', async () => {
  // This session was stored with a conversation, which is loaded before the messages are counted.
  await expect(setSessionConnection(session, 'mine')).rejects.toThrow('after session has started');
  const fresh = await workspace.addSession('fresh', { messages: [] });
  await expect(setSessionConnection(fresh, 'gone')).rejects.toThrow('LLM connection "gone" not found');
  // Both refused calls must fail before an event is sent.
  expect(workspace.events).toEqual([]);
  await setSessionConnection(fresh, 'mine');
  expect(loadStored(fresh)?.llmConnection).toBe('mine');
});

test('a session without a model of its own uses the default model of its connection', async () => {
  const agent = (session.agent = new TestAgent(session));
  await updateSessionModel(session, null);
  // Neither the call nor the workspace names a model, so the choice falls through to the session's
  // connection `other`, and its default reaches the agent.
  expect(agent.getModel()).toBe('model-of-other');
  // Null is stored as a missing field, so the default is looked up again later instead of being
  // fixed now.
  expect(loadStored(session)).not.toHaveProperty('model');
  expect(workspace.events).toMatchObject([{ type: 'session_model_changed', model: null }]);

  await updateSessionModel(session, 'new', 'mine');
  expect(loadStored(session)).toMatchObject({ model: 'new', llmConnection: 'mine' });
  // With the connection locked, the requested `other` is ignored and `mine` stays, while the new
  // model still applies.
  session.connectionLocked = true;
  await updateSessionModel(session, 'newer', 'other');
  expect(loadStored(session)).toMatchObject({ model: 'newer', llmConnection: 'mine' });
  expect(agent.getModel()).toBe('newer');
});
