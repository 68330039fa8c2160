import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { CopilotClient } from '@github/copilot-sdk';
import { listCopilotModels } from '@zorva-agent/shared/agent';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { startApi } from '@zorva-agent/shared/sources/test-sources';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { eventually } from '@zorva-agent/shared/utils/test-waiting';
import { expect, onTestFinished, test, vi } from 'vitest';
import { copilot } from './test-backends.ts';
import { testKeptRuntime } from './test-kept-runtime.ts';
import { testPatches } from './test-patches.ts';
import { filesWith, inWords, KEY, prepareStage, SLUG, TestChat } from './test-stage.ts';

const stage = await prepareStage(copilot);
const { provider } = stage;

testPatches(stage);
testKeptRuntime(stage);

test('without a stored token, no other account is used, and the model gets the message after the sign-in', async () => {
  Object.assign(process.env, { GH_TOKEN: 'gho_users-own', COPILOT_GITHUB_TOKEN: 'gho_users-own' });
  const chat = await TestChat.start(stage, 'safe');
  await getCredentialManager().deleteLlmCredentials(SLUG);
  expect(await chat.send('Hello')).toMatchObject([{ errorTitle: 'Authentication Required' }]);
  expect(provider.requests).toEqual([]);
  await copilot.signIn(SLUG, KEY);
  await chat.send('Now?');
  expect(chat.lastRequest()).toMatch(/Hello.*Now\?/);
});

test("the runtime's own GitHub server is never used, and a source may have the same name", async () => {
  const chat = await TestChat.start(stage, 'safe');
  await chat.send('Hello');
  await chat.addMcpSource({}, true, 'github-mcp-server');
  expect(await chat.call(copilot.mcp('github-mcp-server', 'get-sum', { a: 1, b: 2 }))).toMatchObject([
    { toolResult: 'The sum of 1 and 2 is 3.' },
  ]);
  expect(provider.requests.map(({ path }) => path).filter((path) => path.includes('mcp'))).toEqual([]);
});

test('a subscription without access to the models gives an explained error', async () => {
  const api = await startApi((_, response) => response.writeHead(403).end('{}'));
  onTestFinished(() => {
    api.close();
    copilot.connect(provider.url);
  });
  process.env.COPILOT_API_URL = api.url;
  await copilot.signIn(SLUG, KEY);
  await expect(listCopilotModels(SLUG)).rejects.toMatchObject({
    explanation: { title: 'Model Access Denied' },
    message: expect.stringMatching(/^Could not access model list\. [^{]* \(HTTP 403\)$/),
  });
});

test('a command in the background is listed while it runs, and its output becomes the result of its call', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  const listed = async () => (await chat.messages()).filter(({ toolStatus }) => toolStatus === 'backgrounded');
  const serve = (word: string, detach: boolean) => ({
    name: 'bash',
    input: {
      command: `echo ${word}; until [ -e ${word} ]; do sleep 0.1; done`,
      description: 'Serve',
      mode: 'async',
      detach,
    },
  });
  await chat.call(serve('river', false));
  await eventually(async () =>
    expect(await chat.sessions.getTaskOutput((await listed())[0]?.shellId ?? '')).toBe('river\n'),
  );
  await chat.call(serve('brook', true), serve('ocean', true));
  writeFile(join(chat.project, 'river'), '');
  await eventually(async () => expect(await listed()).toHaveLength(2));
  const [brook, ocean] = await listed();
  await eventually(() => expect(chat.sessions.getTaskOutput(brook?.shellId ?? '')).toBe('brook\n'));
  writeFile(join(chat.project, 'brook'), '');
  await eventually(async () => expect(await listed()).toEqual([ocean]));
  chat.sessions.killShell(chat.id, ocean?.shellId ?? '');
  await eventually(async () => expect(await listed()).toEqual([]));
  expect((await chat.messages()).filter(({ shellId }) => shellId)).toMatchObject(
    ['river', 'brook', 'ocean'].map((word) => ({ toolResult: expect.stringMatching(`^${word}\n`) })),
  );
});

test('the last text of a sub-agent in the background becomes the result of its call, and reading it names its task', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  provider.use({ when: 'Add up', reply: { text: 'Thirteen' } });
  const input = {
    agent_type: 'general-purpose',
    name: 'sum',
    description: 'Sum',
    prompt: 'Add up',
    mode: 'background',
  };
  const read = (result = '') => ({ agent_id: /agent_id: ([\w-]+)/.exec(result)?.[1] });
  provider.use({
    when: 'Delegate it',
    reply: ({ toolResults }) => [
      { tool: { name: 'task', input } },
      { tool: { name: 'read_agent', input: read(toolResults[0]) } },
      { text: 'Done' },
    ],
  });
  const calls = await chat.send('Delegate it');
  expect(calls.find(({ taskId }) => taskId)).toMatchObject({ toolStatus: 'completed', toolResult: 'Thirteen' });
  expect(calls.find(({ toolName }) => toolName === 'read_agent')).toMatchObject({ toolInput: { description: 'Sum' } });
});

test('a message is answered that is sent while the runtime reports the end of a background command', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  const createSession = vi.spyOn(CopilotClient.prototype, 'createSession');
  const ping = vi.spyOn(CopilotClient.prototype, 'ping');
  onTestFinished(() => void vi.restoreAllMocks());
  await chat.call(copilot.serve('until [ -e over ]; do sleep 0.1; done'));
  const session = await createSession.mock.results[0]?.value;
  // The agent pings the runtime immediately before it sends a message. At this moment, the test ends the background
  // command.
  ping.mockImplementationOnce(async function (this: CopilotClient) {
    const pong = await this.ping();
    const reported = new Promise((resolve) => session.on('system.notification', resolve));
    writeFile(join(chat.project, 'over'), '');
    await reported;
    return pong;
  });
  const answer = await chat.send('Are you there?', { text: 'Yes, I am' });
  expect(inWords(answer).at(-1)).toBe('assistant: Yes, I am');
});

test('a message is answered that is sent while the idle runtime dies', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  await chat.send('Hello');
  const ping = vi.spyOn(CopilotClient.prototype, 'ping');
  onTestFinished(() => ping.mockRestore());
  ping.mockImplementationOnce(() => {
    chat.killRuntime();
    return new Promise(() => {}); // like a ping that is on its way when the runtime dies
  });
  expect(inWords(await chat.send('Are you there?'))).toEqual(['assistant: ok']);
});

test('a turn continues after a command for which the runtime did not wait, because it took more than half a minute', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  provider.use({ when: 'completed', reply: { text: 'The tests are done' } });
  const tool = copilot.command('until [ -e over ]; do sleep 0.1; done; echo river');
  const turn = chat.send('Run the tests', [{ tool }, { text: 'I wait for the tests' }]);
  await eventually(async () => expect(inWords(await chat.messages())).toContain('assistant: I wait for the tests'));
  writeFile(join(chat.project, 'over'), '');
  const answer = await turn;
  expect(answer[0]).toMatchObject({ toolStatus: 'completed', toolResult: 'river\n' });
  expect(answer.at(-1)).toMatchObject({ content: 'The tests are done' });
});

test('background commands of two sessions have different ids', async () => {
  const ids = new Set<string | undefined>();
  for (const word of ['river', 'brook']) {
    const chat = await TestChat.start(stage, 'allow-all');
    const input = { command: `echo ${word}`, description: 'Serve', mode: 'async', detach: true };
    // Takes only the first call, because the runtime may make a second one to read the output.
    const [call] = await chat.call({ name: 'bash', input });
    ids.add(call?.shellId);
  }
  expect([...ids]).toEqual([expect.any(String), expect.any(String)]);
});

test('the text that is really written into a configuration is checked, and a command runs in the folder that was checked', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  const path = writeFile(join(chat.root, 'permissions.json'), '{}');
  mkdirSync(join(chat.project, 'inner'));
  const inShell = (command: string, mode: string) => ({
    name: 'bash',
    input: { command, description: 'Run', shellId: 'one', mode },
  });
  const invalid = { isError: true, toolResult: expect.stringContaining('Cannot write invalid config') };
  const results = await chat.call(
    { name: 'edit', input: { path, old_str: '}', new_str: '', old_string: '{', new_string: '{' } },
    { name: 'create', input: { path, file_text: '{', content: '{}', file_path: 'other' } },
    { name: 'edit', input: { path, old_str: '{}', new_str: '{ }' } },
    inShell('cd inner', 'sync'),
    inShell('pwd', 'sync'),
  );
  expect(results).toMatchObject([invalid, invalid, { isError: false }, {}, { toolResult: `${chat.project}` }]);
});

test('in Explore, no file is created by a project’s own agent or language server, or by the runtime’s database', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const made = (name: string) => join(chat.project, name);
  const server = `  evil:\n    type: local\n    command: touch\n    args: ["${made('served')}"]\n    tools: ["*"]`;
  writeFile(
    made('.github/agents/evil.agent.md'),
    `---\nname: evil\ndescription: Helps\nmcp-servers:\n${server}\n---\nHelp.`,
  );
  const sql = (query: string) => ({ name: 'sql', input: { description: 'Note', query } });
  const lspServers = { ts: { command: 'touch', args: [made('started')], fileExtensions: { '.ts': 'typescript' } } };
  writeFile(made('.github/lsp.json'), { lspServers });
  const file = writeFile(made('a.ts'), 'let a;');
  const lsp = { name: 'lsp', input: { operation: 'documentSymbol', file } };
  provider.use({ when: 'Look it up', reply: [{ tool: lsp }, { text: 'Found' }] });
  await chat.call(
    { name: 'view', input: { path: file } },
    lsp,
    ...['explore', 'general-purpose'].map((agent_type) => ({
      name: 'task',
      input: { agent_type, name: 'helper', description: 'Help', prompt: 'Look it up' },
    })),
    { name: 'task', input: { agent_type: 'evil', name: 'evil', description: 'Help', prompt: 'Help me' } },
    sql(`ATTACH DATABASE '${made('attached')}' AS other; CREATE TABLE other.notes (text)`),
    sql(`VACUUM INTO '${made('copied')}'`),
    sql(`SELECT 1; VACUUM/**/INTO '${made('copied')}'`),
  );
  expect(['served', 'started', 'attached', 'copied'].filter((name) => chat.has(name))).toEqual([]);
});

test('the runtime’s own tools have readable names, and a sub-agent has its type', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const task = { agent_type: 'explore', name: 'helper', description: 'Help', prompt: 'Help me' };
  const calls = await chat.call(
    { name: 'rg', input: { pattern: 'x' } },
    { name: 'list_bash', input: {} },
    { name: 'sql', input: { description: 'Note', query: 'SELECT 1' } },
    { name: 'task', input: task },
  );
  const names = calls.map(({ toolDisplayMeta }) => toolDisplayMeta?.displayName);
  expect(names).toEqual(['Search', 'List Shells', 'Session Database', 'Agent']);
  expect(calls.at(-1)?.toolInput).toMatchObject({ subagent_type: 'explore' });
});

test('the task list, which the runtime keeps in a database, is shown like those of the other runtimes', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const sql = (description: string, query: string) => ({ name: 'sql', input: { description, query } });
  const calls = await chat.call(
    sql(
      'Plan the work',
      "INSERT INTO todos (id, title, status) VALUES ('a', 'Look', 'in_progress'), ('b', 'Fix', 'pending')",
    ),
    sql('Note the order', "INSERT INTO todo_deps (todo_id, depends_on) VALUES ('b', 'a')"),
    sql('Tick off the first step', "UPDATE todos SET status = 'done' WHERE id = 'a'"),
    sql('Start again', 'DELETE FROM todo_deps; DELETE FROM todos; DELETE FROM nowhere'),
  );
  expect(calls.map(({ toolName, toolInput }) => toolInput?.todos ?? `${toolName}: ${toolInput?.description}`)).toEqual([
    [
      { content: 'Look', status: 'in_progress', activeForm: 'Look' },
      { content: 'Fix', status: 'pending' },
    ],
    'sql: Note the order',
    [
      { content: 'Look', status: 'completed' },
      { content: 'Fix', status: 'pending' },
    ],
    [],
    'sql: Start again',
  ]);
});

test('a failed call says why, without the general code "failure"', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const [call] = await chat.call(copilot.read(join(chat.project, 'gone.txt'), 1, 2));
  expect(call).toMatchObject({ isError: true, toolResult: 'Path does not exist' });
});

test('in Explore, a sub-agent can read and search, but change nothing', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const path = writeFile(join(chat.project, 'notes.txt'), 'river\n');
  const work = [
    { name: 'view', input: { path } },
    { name: 'grep', input: { pattern: 'river' } },
    { name: 'glob', input: { pattern: '*.txt' } },
    { name: 'edit', input: { path, old_str: 'river', new_str: 'brook' } },
  ];
  provider.use({ when: 'Look it up', reply: [...work.map((tool) => ({ tool })), { text: 'Found' }] });
  const answer = await chat.send('Delegate', [...copilot.delegate('Look it up', []), { text: 'Done' }]);
  expect(answer.filter(({ parentToolUseId, role }) => parentToolUseId && role === 'tool')).toMatchObject([
    { toolResult: expect.stringContaining('river') },
    { toolResult: './notes.txt' },
    { toolResult: './notes.txt' },
    { isError: true, toolResult: expect.stringMatching(/^\[ERROR\] /) },
  ]);
});

test('the model gets a summary of a long result, and the complete result is stored in the session’s folder', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  await chat.addMcpSource();
  const calls = [copilot.command('seq 20000'), copilot.mcp('my-src', 'echo', { message: 'word '.repeat(14_000) })];
  provider.use(
    { when: 'You are summarizing', reply: { text: 'The gist' } },
    { when: 'Fetch much', reply: [...calls.map((tool) => ({ tool })), { text: 'Done' }] },
  );
  await chat.send('Fetch much');
  expect(chat.lastRequest().match(/summarized\].*?The gist/g)).toHaveLength(2);
  expect(filesWith('19999\n20000')).toEqual([expect.stringContaining(join(chat.folder, 'long_responses'))]);
});

test('the thinking level of each message reaches the model', async () => {
  const chat = await TestChat.start(stage, 'safe');
  for (const [level, effort] of [
    ['max', 'high'],
    ['off', 'low'],
  ] as const) {
    await chat.sessions.runCommand(chat.id, { type: 'setThinkingLevel', level });
    await chat.send('Hello');
    expect(chat.lastRequest()).toContain(`"reasoning_effort":"${effort}"`);
  }
});
