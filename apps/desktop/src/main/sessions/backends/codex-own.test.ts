import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { PermissionMode } from '@zorva-agent/core';
import { CHATGPT_OAUTH_CONFIG } from '@zorva-agent/shared/auth';
import { getLlmConnection, hasThinkingLevels } from '@zorva-agent/shared/config';
import { credentialFiles, getCredentialManager } from '@zorva-agent/shared/credentials';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { eventually } from '@zorva-agent/shared/utils/test-waiting';
import { expect, onTestFinished, test } from 'vitest';
import { addConnection } from '../agent/test-agents.ts';
import { codex, patch } from './test-backends.ts';
import { testKeptRuntime } from './test-kept-runtime.ts';
import { testPatches } from './test-patches.ts';
import { filesWith, inWords, KEY, prepareStage, TestChat } from './test-stage.ts';

const stage = await prepareStage(codex);
const { provider } = stage;
const { command, write, mcp } = codex;

testPatches(stage);
testKeptRuntime(stage);

test('with a broken permission hook, no call runs, even in Execute', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  await chat.addMcpSource({ TOKEN: 'secret-of-the-source' });
  await chat.send('Hello');
  for (const name of ['hook.sh', 'hook.cjs']) writeFileSync(join(chat.folder, '.codex-home', name), 'exit 1');
  const calls = [command('touch made'), write('written', 'x'), mcp('my-src', 'get-sum', { a: 1, b: 2 })];
  const notJudged = { isError: true, toolResult: 'The call was not judged, and does not run.' };
  expect(await chat.call(...calls)).toMatchObject(calls.map(() => notJudged));
  expect([chat.has('made'), chat.has('written')]).toEqual([false, false]);
  await chat.sessions.cleanup();
  expect(filesWith('secret-of-the-source')).toEqual([join(chat.root, 'sources', 'my-src', 'config.json')]);
});

test('a source that does not answer while the user types is reported only with the message', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const mcp = { transport: 'stdio', command: 'sleep', args: ['600'], env: { PROJECT: chat.project } };
  await chat.addSource('silent', { type: 'mcp', mcp });
  const findServers = () => findProcessesWith(`PROJECT=${chat.project}`);
  chat.sessions.setTyping(chat.id, true);
  await expect.poll(findServers).toHaveLength(1);
  await expect.poll(findServers).toEqual([]); // Codex no longer waits for it
  const [runtime] = chat.runtimes();
  expect(await chat.messages()).toEqual([]);
  expect(inWords(await chat.send('Hello'))).toEqual([expect.stringContaining('「silent」'), 'assistant: ok']);
  expect(chat.runtimes()).toEqual([runtime]);
});

test('if the project’s folder is moved during a turn, the refused calls name the missing folder', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  const away = `${chat.project}-away`;
  const [moved, ...refused] = await chat.send('Move', [
    { tool: command(`mv ${chat.project} ${away}`) },
    { tool: command('touch made') },
    { tool: write('written', 'x') },
    { text: 'Done' },
  ]);
  expect(moved).toMatchObject({ isError: false });
  const named = { isError: true, toolResult: expect.stringContaining(`${chat.project} no longer exists`) };
  expect(refused).toMatchObject([named, named, { content: 'Done' }]);
});

test('a model server of the user needs no key', async () => {
  addConnection('open', codex.connect(provider.url));
  const chat = await TestChat.start(stage, 'safe', 'open');
  expect(await chat.send('!say hi')).toMatchObject([{ role: 'assistant', content: 'hi' }]);
  expect(provider.requests.at(-1)?.headers.authorization).toBeUndefined();
});

test('a provider that cannot be reached gives an explained error', async () => {
  addConnection('gone', codex.connect('http://127.0.0.1:9'));
  await codex.signIn('gone', KEY);
  const chat = await TestChat.start(stage, 'safe', 'gone');
  expect(await chat.send('Hello')).toMatchObject([{ errorCode: 'network_error', errorTitle: 'Connection Error' }]);
});

test('the folder of a command and a patch inside a command are checked, although the hook does not see them', async () => {
  const chat = await TestChat.start(stage, 'ask');
  mkdirSync(join(chat.project, 'inner'));
  symlinkSync(chat.root, join(chat.project, 'link'));
  const touchIn = (workdir: string) => ({ name: 'shell_command', input: { command: 'touch made', workdir } });
  const patching = command(
    "cd inner && apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: patched\n+x\n*** End Patch\nEOF",
  );
  chat.replies = ['yes', 'yes', 'no', 'yes', 'no', 'yes', 'no'];
  const results = await chat.call(touchIn('inner'), touchIn(chat.root), touchIn('link'), patching);
  expect(results.map(({ isError }) => isError)).toEqual([false, true, true, true]);
  expect(chat.questions.map((question) => question.command)).toEqual([
    'touch made',
    'touch made',
    `cd '${chat.root}' && touch made`,
    'touch made',
    `cd '${chat.root}' && touch made`,
    patching.input?.command,
    join(chat.project, 'inner', 'patched'),
  ]);
  expect([chat.has('inner/made'), existsSync(join(chat.root, 'made')), chat.has('inner/patched')]).toEqual([
    true,
    false,
    false,
  ]);
});

test('the text before a call is shown while the user is asked', async () => {
  const chat = await TestChat.start(stage, 'ask');
  chat.replies = ['never answered'];
  const turn = chat.send('Make it', [{ text: 'I need a file.', tool: command('touch made') }, { text: 'Done' }]);
  const shown = { type: 'text_complete', text: 'I need a file.', isIntermediate: true };
  await eventually(() => expect(chat.events).toContainEqual(expect.objectContaining(shown)));
  chat.sessions.cancelProcessing(chat.id);
  await turn;
});

/** Adds a connection with one model, and starts a session on it. */
function startWithModel(model: string, mode: PermissionMode = 'safe'): Promise<TestChat> {
  const slug = model.replaceAll('/', '-');
  if (!getLlmConnection(slug)) {
    addConnection(slug, { ...codex.connect(provider.url), models: [model], defaultModel: model });
  }
  return TestChat.start(stage, mode, slug);
}

test('a model that Codex does not know edits files with a command, which is judged as a patch', async () => {
  const patching = (path: string, mark = "'EOF'") => {
    const end = mark.replaceAll(/['"]/g, '');
    return command(`apply_patch <<${mark}\n*** Begin Patch\n*** Add File: ${path}\n+x\n*** End Patch\n${end}`);
  };
  const inExplore = await startWithModel('own-model');
  const marks = ["'EOF'", 'EOF', '"END-PATCH"'];
  const plans = marks.map((_, index) => join(inExplore.folder, 'plans', `${index}.md`));
  const calls = [...plans.map((plan, index) => patching(plan, marks[index])), patching('$HOME/made', 'EOF')];
  const written = { toolName: 'Edit', isError: false };
  expect(await inExplore.call(...calls)).toMatchObject([written, written, written, { isError: true }]);
  expect(plans.filter((plan) => !existsSync(plan))).toEqual([]);

  const chat = await startWithModel('own-model', 'ask');
  chat.replies = ['yes', 'no'];
  const twoCommands = command(`${patching('second').input?.command}\ntouch third\nEOF`);
  await chat.call(patching('first'), twoCommands);
  expect(chat.questions).toMatchObject([
    { type: 'file_write', command: join(chat.project, 'first') },
    { type: 'bash', command: twoCommands.input?.command },
  ]);
  expect(['first', 'second', 'third'].filter((name) => chat.has(name))).toEqual(['first']);
});

test('a patch that does not fit its file has a row with the reason', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  writeFileSync(join(chat.project, 'notes'), 'one\n');
  const lines = ['*** Update File: notes', '@@', '-two', '+2'];
  const patching = `apply_patch <<'EOF'\n*** Begin Patch\n${lines.join('\n')}\n*** End Patch\nEOF`;
  const row = { toolName: 'Edit', isError: true, toolResult: expect.stringContaining('Failed to find expected lines') };
  expect(await chat.call(patch(...lines), command(patching))).toMatchObject([row, row]);
});

test.each(['own-model', 'gpt-5', 'gpt-5.2', 'gpt-5.3-codex', 'openai/gpt-5.2-codex', 'x/openai/gpt-5.2'])(
  'the menu offers thinking levels for %s only if Codex sends them',
  async (model) => {
    const chat = await startWithModel(model);
    await chat.send('Hello');
    const { reasoning } = JSON.parse(chat.lastRequest());
    expect(Boolean(reasoning?.effort)).toBe(hasThinkingLevels(model, 'openai'));
  },
);

test('a command that Codex considers harmless is judged in the folder that its call names', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const [key = ''] = credentialFiles();
  const inFolder = (workdir: string) => (text: string) => ({
    name: 'shell_command',
    input: { command: text, workdir },
  });
  writeFile(join(chat.project, 'inner/a.md'), 'plain');
  const reading = ['cat', 'head', 'sed -n 1p', 'git diff --no-index /dev/null', '/bin/cat', 'sh -c "cat *"'];
  const stored = reading.map((program) => `${program} ${basename(key)}`).map(inFolder(dirname(key)));
  const plain = ['cat a.md', 'rg . | head', 'ls'].map(inFolder(join(chat.project, 'inner')));

  const explored = await chat.call(...stored, ...plain);
  expect(explored.map(({ isError }) => isError)).toEqual([...stored.map(() => true), ...plain.map(() => false)]);
  expect(chat.questions).toEqual([]);
  await chat.sessions.runCommand(chat.id, { type: 'setPermissionMode', mode: 'allow-all' });
  const executed = await chat.call(...stored, ...plain);
  expect(executed.map(({ isError }) => isError)).toEqual([...stored.map(() => true), ...plain.map(() => false)]);
  expect(chat.questions).toHaveLength(stored.length);
});

test('the user is asked again if the command changes a file behind a link in its folder', async () => {
  const chat = await TestChat.start(stage, 'ask');
  const profile = join(chat.root, '.profile');
  mkdirSync(join(chat.project, 'inner'));
  symlinkSync(profile, join(chat.project, 'inner/log.md'));
  chat.replies = ['yes', 'no'];
  await chat.call({ name: 'shell_command', input: { command: 'echo x > log.md', workdir: 'inner' } });
  expect(chat.questions.map(({ links }) => links)).toEqual([[], [`log.md → ${profile}`]]);
  expect(existsSync(profile)).toBe(false);
});

test('a command finds the same programs as the application, although the profile of a login shell resets PATH', async () => {
  writeFileSync(join(homedir(), '.bash_profile'), 'export PATH=/usr/bin:/bin\n');
  const chat = await TestChat.start(stage, 'allow-all');
  const [call] = await chat.call(command('echo $PATH'));
  expect(call?.toolResult).toContain(process.env.PATH);
});

test('reasoning, a list of steps and the size of the context are shown', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const plan = [{ step: 'Look', status: 'in_progress' }];
  const answer = await chat.send('Think', [
    { thinking: 'Let me see', tool: { name: 'update_plan', input: { plan } } },
    { text: 'Seen', usage: { input: 1000, cached: 200 } },
  ]);
  expect(answer).toMatchObject([
    { content: 'Let me see', isIntermediate: true },
    { toolName: 'TodoWrite', toolInput: { todos: [{ content: 'Look', status: 'in_progress' }] } },
    { content: 'Seen' },
  ]);
  expect(chat.events.findLast(({ type }) => type === 'usage_update')).toMatchObject({
    tokenUsage: { inputTokens: 1000 },
  });
});

test('reasoning that is stopped stays commentary', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const turn = chat.send('Think', { thinking: 'Let me see. '.repeat(50), pieces: 600, delayMs: 100 });
  await eventually(() => expect(chat.events.map(({ type }) => type)).toContain('text_delta'));
  chat.sessions.cancelProcessing(chat.id);
  expect(await turn).toMatchObject([{ content: expect.stringMatching(/^L/), isIntermediate: true }, { role: 'info' }]);
});

test('a failure is explained by its HTTP status, and one that Codex recovers from is not shown', async () => {
  const chat = await TestChat.start(stage, 'safe');
  const failures = [
    [429, 'Slow down', { errorTitle: 'Rate Limited' }],
    [500, 'Oh', { errorTitle: 'Service Error' }],
    [404, 'Model not found: gpt-9-codex', { errorTitle: 'Invalid Model' }],
    [400, 'Could not generate: aborted', { errorOriginal: expect.stringContaining('Could not generate: aborted') }],
  ] as const;
  for (const [status, message, told] of failures) {
    expect(await chat.send(`Fail with ${status}`, { status, message })).toMatchObject([{ role: 'error', ...told }]);
  }
  provider.use({ when: 'Try twice', reply: { status: 500 }, times: 1 });
  expect(inWords(await chat.send('Try twice'))).toEqual(['assistant: ok']);
});

test('a server without sign-in gets no key, even if the environment has one', async () => {
  Object.assign(process.env, { OPENAI_API_KEY: 'users-own', CODEX_API_KEY: 'users-own' });
  addConnection('open', { providerType: 'openai_compat', authType: 'none', baseUrl: `${provider.url}/v1/` });
  const chat = await TestChat.start(stage, 'safe', 'open');
  expect(inWords(await chat.send('Hello'))).toEqual(['assistant: ok']);
  expect(provider.requests.map(({ headers }) => headers.authorization).filter(Boolean)).toEqual([]);
});

test('with a ChatGPT sign-in, the token is refreshed once after a 401; after signing out, no request is sent', async () => {
  const token = (claims: object) => `e30.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`;
  const account = { 'https://api.openai.com/auth': { chatgpt_account_id: 'account-1' } };
  const [idToken = '', first = '', second = ''] = ['id', 'first', 'second'].map((jti) => token({ jti, ...account }));
  const refreshes: string[] = [];
  const signIns = createServer(async (request, response) => {
    refreshes.push(await text(request));
    // This answer has no id token, because a provider may omit it. The application must then keep the old id token,
    // which names the account.
    response.end(JSON.stringify({ access_token: second, refresh_token: 'refresh-2' }));
  });
  await once(signIns.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => signIns.close().closeAllConnections());
  const url = `http://127.0.0.1:${(signIns.address() as AddressInfo).port}`;
  Object.assign(CHATGPT_OAUTH_CONFIG, { CLIENT_ID: 'client', AUTH_URL: url, TOKEN_URL: url });
  addConnection('chatgpt', { providerType: 'openai', authType: 'oauth', baseUrl: provider.url });
  const credentials = getCredentialManager();
  await credentials.setLlmOAuth('chatgpt', { accessToken: first, refreshToken: 'refresh-1', idToken });

  const chat = await TestChat.start(stage, 'safe', 'chatgpt');
  provider.use({ when: 'Hello', reply: { status: 401 }, times: 1 });
  expect(inWords(await chat.send('Hello'))).toEqual(['assistant: ok']);
  expect(refreshes).toEqual([expect.stringContaining('refresh_token=refresh-1')]);
  expect(provider.requests.filter(({ turn }) => turn).map(({ headers }) => headers)).toMatchObject(
    [first, second].map((sent) => ({ authorization: `Bearer ${sent}`, 'chatgpt-account-id': 'account-1' })),
  );
  const renewed = { accessToken: second, refreshToken: 'refresh-2', idToken };
  expect(await credentials.getLlmOAuth('chatgpt')).toMatchObject(renewed);

  await credentials.deleteLlmCredentials('chatgpt');
  provider.reset();
  expect(inWords(await chat.send('Hello again'))).toEqual([expect.stringContaining('No ChatGPT tokens available')]);
  expect(provider.requests.filter(({ turn }) => turn)).toEqual([]);
  await eventually(() => expect([chat.processes(), readdirSync(tmpdir())]).toEqual([[], []]));
  expect([...filesWith(first), ...filesWith(second), existsSync(join(homedir(), '.codex'))]).toEqual([false]);
});
