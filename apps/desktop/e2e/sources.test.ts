/*
 * Drives the real application with a scripted model and a local API server that echoes the
 * credentials it receives. The model's scripted replies make the agent create a source, test it
 * and ask for a key. The test types the key into the form, and the next tool call must carry it to
 * the server. Application, server, answers and recorded command lines are shared, so the order
 * matters: the bridge test compares with answers collected before it, and the search for keys
 * looks through everything that the earlier tests have left behind.
 */
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import type { ApiSourceConfig } from '@zorva-agent/core';
import type { ToolCall } from '@zorva-agent/fake-provider';
import { addSource, sourceConfig, startApi, startReferenceServer } from '@zorva-agent/shared/sources/test-sources';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { bytesOf, filesIn } from '@zorva-agent/shared/utils/test-folders';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { builtFolder } from './built-folder.ts';
import { openSession } from './conversation-helpers.ts';
import { startSample, type RunningSample } from './sample-home.ts';
import { send, storedSession } from './window-driver.ts';

// Tests how the agent connects services and uses them. Later tests use the keys that the first tests have entered.

const BRIDGE = join(builtFolder, 'bridge-mcp-server.js');
/**
 * The encoded form does not contain "k3y-", so the search for leaked keys has to look for this
 * string as well.
 */
const BASIC = btoa('ann:k3y-password');

/** For each API: its configuration, the text that the user types, and how the credential must arrive at the server. */
const APIS: [slug: string, Omit<ApiSourceConfig, 'baseUrl'>, string[], object][] = [
  ['bearer', { authType: 'bearer' }, ['k3y-token'], { headers: { authorization: 'Bearer k3y-token' } }],
  ['header', { authType: 'header', headerName: 'X-Key' }, ['k3y-header'], { headers: { 'x-key': 'k3y-header' } }],
  ['query', { authType: 'query' }, ['k3y-query'], { url: '/query/items?api_key=k3y-query' }],
  ['basic', { authType: 'basic' }, ['ann', 'k3y-password'], { headers: { authorization: `Basic ${BASIC}` } }],
  ['two', { authType: 'header', headerNames: ['A', 'B'] }, ['k3y-a', 'k3y-b'], { headers: { a: 'k3y-a', b: 'k3y-b' } }],
];
const slugs = APIS.map(([slug]) => slug);

let sample: RunningSample;
let page: Page;
let api: Awaited<ReturnType<typeof startApi>>;
/**
 * Filled at each request to the API, when the processes that serve a tool call are still running.
 */
const commandLines: string[] = [];
/** The answers that the model received from each API. */
const answers = new Map<string, string | undefined>();

beforeAll(async () => {
  // The server starts first because the sample's preparation needs its address. The handler may
  // still use `sample`, since it runs only when a request arrives.
  api = await startApi(({ url, headers: { authorization, a, b, 'x-key': key } }, response) => {
    commandLines.push(...findProcessesWith(`HOME=${sample.home}`).map(({ commandLine }) => commandLine));
    if (url.endsWith('/report')) return response.setHeader('content-type', 'application/pdf').end('%PDF-1.7');
    // 18 characters times 5000 gives 90,000 characters, enough for the application to ask the
    // model for a summary.
    if (url.endsWith('/all')) return response.end('One of many lines\n'.repeat(5000));
    // Echoes the credential, so that an unfiltered answer would show it to the model. Headers that
    // were not sent become null in the JSON.
    return response.end(JSON.stringify({ youSent: [url, authorization, a, b, key] }));
  });
  sample = await startSample({
    withSessions: false,
    // "open" needs no key and is therefore ready from the start. The session "setup" may write
    // files without asking, which the first tests need.
    async prepare({ addSession, workspace }) {
      addSource(workspace.rootPath, 'open', { api: { baseUrl: api.url, authType: 'none' } });
      await addSession({ id: 'setup', name: 'Setup', permissionMode: 'allow-all' });
      await addSession({ id: 'files', name: 'Files', permissionMode: 'safe', enabledSourceSlugs: ['open'] });
    },
  });
  page = await sample.application.onlyPage();
  await openSession(page, 'setup');
});

afterAll(async () => {
  api.close();
  await sample.stop();
});

/**
 * The slug occurs twice, as in mcp__bearer__api_bearer: once for the server and once for its tool.
 * The bridge program offers the same tool as api_bearer.
 */
const get = (slug: string, path: string) => ({ name: `mcp__${slug}__api_${slug}`, input: { method: 'GET', path } });
const sessionFolder = (id: string) => join(sample.workspace.rootPath, 'sessions', id);

/**
 * When the user's message ends with this text, the model calls these tools one after the other. Returns the result of
 * the tool call with the number `round`, which is the last call by default.
 */
async function onMessage(text: string, tools: ToolCall[], round = tools.length): Promise<string | undefined> {
  // Requests that offer no tools do not count, even if their text has the same ending.
  const isMeant = (turn: { userText: string; tools: string[] }) =>
    turn.userText.endsWith(text) && turn.tools.length > 0;
  // Each round calls one tool. After the last result the model answers with plain text, which ends
  // the turn.
  sample.provider.use({ when: isMeant, reply: [...tools.map((tool) => ({ tool })), { text: 'Done.' }] });
  // The result of a call arrives with the model's next request, so this waits for that request,
  // for up to four minutes.
  const { turn } = await sample.provider.waitFor(
    ({ turn }) => !!turn && isMeant(turn) && turn.round === round,
    240_000,
  );
  return turn?.toolResults[0];
}

test.each(APIS)(
  '%s: the agent writes the source, tests it, asks for the key and uses it',
  async (slug, auth, typed, sent) => {
    // The slug is part of the base address, so each source has its own path on the one server.
    const content = JSON.stringify(sourceConfig(slug, { api: { baseUrl: `${api.url}/${slug}`, ...auth } }));
    const file = join(sample.workspace.rootPath, 'sources', slug, 'config.json');
    const steps = [
      { name: 'Write', input: { file_path: file, content } },
      { name: 'mcp__session__source_test', input: { sourceSlug: slug } },
      { name: 'mcp__session__source_credential_prompt', input: { sourceSlug: slug, mode: auth.authType } },
    ];
    // Both scripts are registered before the message is sent, because `onMessage` runs up to its
    // first `await` at once. Round 2 is the result of `source_test`, the second of the three
    // steps.
    const report = onMessage(`Connect ${slug}`, steps, 2);
    // The test does not send this text itself. It arrives after the form has been submitted, and
    // the model then makes the call that uses the key.
    const answer = onMessage(`completed for ${slug}. Credentials have been saved.`, [get(slug, 'items')]);
    await send(page, `Connect ${slug}`);
    expect(await report).toMatch(/✓ API endpoint reachable[^]*Use source_credential_prompt/);

    const fields = page.locator('[data-conversation] form input');
    // The values are in the order of the fields: for "basic", first "ann" and then the password.
    for (const [index, value] of typed.entries()) await fields.nth(index).fill(value);
    await fields.last().press('Enter');
    answers.set(slug, await answer);
    // The server must get the real key, while the answer to the model, checked next, has it
    // replaced.
    expect(api.requests.at(-1)).toMatchObject(sent);
    expect(answers.get(slug)).toContain('[REDACTED]');
    // The cases share one session, so the next message has to wait until this turn is over.
    await expect.poll(() => storedSession(page, 'setup')).toMatchObject({ isProcessing: false });
  },
);

test('in Explore mode, a PDF and a long text become files', async () => {
  sample.provider.use({ when: 'You are summarizing a tool result', reply: { text: 'Many lines, all alike.' } });
  // The result that is returned belongs to the second call, the long text. The PDF is checked
  // through its folder.
  const answer = onMessage('Fetch both', [get('open', 'report'), get('open', 'all')]);
  await openSession(page, 'files');
  await send(page, 'Fetch both');
  expect(await answer).toMatch(/long_responses[^]*Many lines, all alike/);
  expect(readdirSync(join(sessionFolder('files'), 'downloads'))).toEqual([expect.stringMatching(/\.pdf$/)]);
  await expect.poll(() => storedSession(page, 'files')).toMatchObject({ isProcessing: false });
});

test('the bridge program gives the same answers as the tools of the application', async () => {
  // Leaves out "open", which makes it an unknown tool in the last call below.
  sample.write('bridge-config.json', { sources: slugs.map((slug) => ({ slug })) });
  const args = [
    BRIDGE,
    '--config',
    join(sample.workspace.rootPath, 'bridge-config.json'),
    '--session',
    sessionFolder('setup'),
  ];
  const env = { HOME: sample.home, ZORVA_DEBUG: '1' };
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(new StdioClientTransport({ command: process.execPath, args, env, stderr: 'ignore' }));
  // Registered before the first expectation, so that the program also ends if one fails.
  onTestFinished(() => client.close());
  expect((await client.listTools()).tools.map(({ name }) => name)).toEqual(slugs.map((slug) => `api_${slug}`));
  const call = (slug: string) => client.callTool({ name: `api_${slug}`, arguments: { method: 'GET', path: 'items' } });
  for (const [slug, , , sent] of APIS) {
    // The texts must be identical, including the places where the key was replaced.
    expect(await call(slug)).toEqual({ content: [{ type: 'text', text: answers.get(slug) }] });
    expect(api.requests.at(-1)).toMatchObject(sent);
  }
  // The key changes while the program is running. A program that read the keys only at its start
  // would still send the old one.
  await page.evaluate(() => window.appBridge.saveSourceCredentials('sample', 'bearer', 'k3y-newer'));
  await call('bearer');
  expect(api.requests.at(-1)?.headers.authorization).toBe('Bearer k3y-newer');
  expect(await call('open')).toMatchObject({ isError: true, content: [{ text: 'Unknown tool: api_open' }] });

  // The input of the program is closed at once, as if the runtime had died.
  const run = (...commandLine: string[]) => spawnSync(process.execPath, commandLine, { env, encoding: 'utf8' });
  // "5" is the length of `APIS` and has to change with it. The message belongs on stderr, because
  // stdout carries the protocol.
  expect(run(...args)).toMatchObject({ status: 0, stdout: '', stderr: expect.stringContaining('with 5 API sources') });
  expect(run(BRIDGE, '--config')).toMatchObject({ status: 1, stderr: expect.stringMatching(/^Usage: /) });
});

test('the keys are in no file, on no command line, and in no text that the model received', () => {
  const secret = new RegExp(`k3y-|${BASIC}`);
  const files = filesIn(sample.home, (folder) => /browser|\.cache/i.test(folder));
  // Shows that the search covers real files. With an empty list, the next expectation would pass
  // without testing anything.
  expect(files).toContainEqual(expect.stringContaining('main.log'));
  // Latin-1 turns each byte into one character, so binary files can be searched too.
  expect(files.filter((file) => secret.test(bytesOf(file).toString('latin1')))).toEqual([]);
  expect(commandLines.join()).toContain('cli.js');
  expect(commandLines.join()).not.toMatch(secret);
  expect(JSON.stringify(sample.provider.requests)).not.toMatch(secret);
});

test.each(['stdio', 'sse', 'http'] as const)("a page can list a server's tools over %s", async (transport) => {
  const { mcp, close } = await startReferenceServer(transport);
  onTestFinished(close);
  addSource(sample.workspace.rootPath, transport, { mcp });
  const result = await page.evaluate((slug) => window.appBridge.getMcpTools('sample', slug), transport);
  // A failure gives an empty object. The next expectation then fails and prints the result with
  // its error.
  const allowed = Object.fromEntries(result.success ? result.tools.map((tool) => [tool.name, tool.allowed]) : []);
  expect(Object.keys(allowed), JSON.stringify(result)).toHaveLength(13);
  expect(allowed).toMatchObject({ 'get-sum': true, 'toggle-simulated-logging': false });
});
