/*
 * Checks how sessions get their agents: which connection and model they use, when these become
 * fixed, and what a spare agent may change. The two model providers are started once and serve the
 * whole run, while each test gets a workspace of its own that is disposed of afterwards. The tests
 * flush a session before they compare its stored form, so that a pending write cannot be missed.
 */
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest';
import { loadStored } from '../session/test-session.ts';
import { flushSession } from '../storage/persistence.ts';
import { addConnection, AgentWorkspace, prepareConfig, startModel } from './test-agents.ts';

prepareConfig();
const first = { slug: 'first', provider: await startModel('first') };
const second = { slug: 'second', provider: await startModel('second') };
let workspace: AgentWorkspace;

// `void` keeps the hook from returning the workspace, because Vitest treats a function returned
// from `beforeEach` as a cleanup.
beforeEach(() => void (workspace = new AgentWorkspace()));
afterEach(() => workspace.dispose());
afterAll(() => Promise.all([first.provider.close(), second.provider.close()]));

test('two sessions on two connections work at the same time, and neither sees the key or address of the other', async () => {
  const showAll = async ({ slug, provider }: typeof first) => {
    // The model first asks for a command that prints the environment and the folder, then ends
    // with a text. The output goes back to the provider with the next request, which is why the
    // last request is read below.
    provider.use({
      when: 'show',
      reply: [{ tool: { name: 'Bash', input: { command: 'env; ls' } } }, { text: 'Done' }],
    });
    const fields = { llmConnection: slug, permissionMode: 'allow-all' } as const;
    const session = await workspace.addSession(`session-of-${slug}`, fields);
    await workspace.send(session, 'show all');
    const seen = provider.requests.at(-1)?.turn?.toolResults.join('\n');
    // This also proves that the output has arrived. Without it, the checks for missing text would
    // pass on an empty output.
    expect(seen).toContain(`ZORVA_SESSION_DIR=${getSessionPath(session.workspace.rootPath, session.id)}\n`);
    expect(seen).not.toContain('key-of');
    return seen;
  };
  // Both sessions have to run side by side here, since one after the other could hide settings
  // that leak between them.
  const [seenByFirst, seenBySecond] = await Promise.all([showAll(first), showAll(second)]);
  for (const { seen, other } of [
    { seen: seenByFirst, other: second },
    { seen: seenBySecond, other: first },
  ]) {
    // The slug is part of the session's id as well, so the id of the other session must not appear
    // either.
    expect(seen).not.toContain(other.slug);
    expect(seen).not.toContain(other.provider.url);
  }
});

test('the first message fixes the connection of the session', async () => {
  const session = await workspace.addSession('new');
  const agent = await workspace.agents.getOrCreateAgent(session);
  expect(await workspace.agents.getOrCreateAgent(session)).toBe(agent);
  await flushSession(session);
  // The session was added without a connection, so this one was chosen when the agent was created.
  expect(loadStored(session)).toMatchObject({ llmConnection: 'first', connectionLocked: true });
});

test('an agent that is prepared while the user types leaves no trace, and receives the first message', async () => {
  const session = await workspace.addSession('typed');
  const stored = loadStored(session);
  const prepare = () => workspace.agents.prepareAgent(session, () => true);
  await prepare();
  const former = session.spareAgent?.agent;
  session.workingDirectory = '/';
  await prepare();
  // The spare agent was made for the former folder, so preparing again has to replace it.
  expect(session.spareAgent?.agent).not.toBe(former);
  await prepare();
  await flushSession(session);
  // Preparing must not choose a connection for the session yet, or the user could no longer pick
  // another before the first message.
  expect([session.agent, session.llmConnection, workspace.events]).toEqual([null, undefined, []]);
  expect(loadStored(session)).toEqual(stored);

  const prepared = session.spareAgent?.agent;
  // Unlike a new folder, a new permission mode does not cost the spare agent: the same object is
  // used and takes over the mode.
  session.permissionMode = 'allow-all';
  const agent = await workspace.agents.getOrCreateAgent(session);
  expect(agent).toBe(prepared);
  expect(agent.getPermissionMode()).toBe('allow-all');
  expect(session).toMatchObject({ connectionLocked: true, spareAgent: undefined });
});

test('a model that the connection no longer offers is replaced by its default, and windows are told', async () => {
  addConnection('endpoint', { models: ['qwen3-coder', 'glm'], defaultModel: 'glm' });
  // The connection is locked, so only the model can give way.
  const fields = { llmConnection: 'endpoint', connectionLocked: true, model: 'claude-opus-4-6' };
  const session = await workspace.addSession('old', fields);
  const agent = await workspace.agents.getOrCreateAgent(session);
  expect(agent.getModel()).toBe('glm');
  expect(workspace.events).toContainEqual({ type: 'session_model_changed', sessionId: 'old', model: 'glm' });
  await flushSession(session);
  expect(loadStored(session)?.model).toBe('glm');
});

test('a connection whose program is missing fails with a reason, and can still be changed', async () => {
  addConnection('codex', { name: 'My Codex', providerType: 'openai', authType: 'api_key', codexPath: '/nowhere' });
  const session = await workspace.addSession('on-codex', { llmConnection: 'codex' });
  await expect(workspace.agents.getOrCreateAgent(session)).rejects.toThrow('Codex binary not found');
  // The lock may only come after the agent has been created. Otherwise the session would be tied
  // to a connection that cannot start.
  expect([session.agent, session.connectionLocked]).toEqual([null, undefined]);
});
