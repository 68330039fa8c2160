/*
 * Tests how an agent works with its sources, from their tools and keys to failures and
 * interruption. `agentWith` stores the sources, builds their servers and hands both to a new
 * agent, while `serve` and the reference servers play the other side. The fake provider picks its
 * reply by the text of the message and so decides which tools are called. Agents and servers are
 * closed when their test finishes, but the provider is shared by all tests.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentEvent, LoadedSource } from '@zorva-agent/core';
import type { FakeProvider } from '@zorva-agent/fake-provider';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { getSourceCredentialManager } from '../../auth/index.ts';
import { buildServersFromSources } from '../../source-servers/index.ts';
import { addSource, startApi, startReferenceServer, type SourceFields } from '../../sources/test-sources.ts';
import { createTestAgent, findProcessesOf, prepareFakeModel, readTurn } from './test-agent.ts';

const credentials = getSourceCredentialManager();
let provider: FakeProvider;

beforeAll(async () => void (provider = await prepareFakeModel()));
afterAll(() => provider.close());

/**
 * The slug of a source becomes part of its tools' names, so the keys of `all` must match the names
 * that the tests call.
 */
async function agentWith(all: Record<string, SourceFields>, prepare?: (source: LoadedSource) => Promise<void>) {
  const { agent, folder, session } = createTestAgent();
  onTestFinished(() => agent.destroy());
  const sources = Object.entries(all).map(([slug, fields]) =>
    addSource(session.workspaceRootPath, slug, { isAuthenticated: true, ...fields }),
  );
  // Must finish before the servers are built, because a saved token ends up in the headers of its
  // server.
  for (const source of sources) await prepare?.(source);
  const { mcpServers, apiServers } = await buildServersFromSources(sources);
  agent.setAllSources(sources);
  agent.setSourceServers(mcpServers, apiServers);
  return { agent, folder };
}

/**
 * Works only while a test runs, because the server is closed when that test finishes.
 */
async function serve(answer: Parameters<typeof startApi>[0]) {
  const api = await startApi(answer);
  onTestFinished(api.close);
  return api;
}

const results = (events: AgentEvent[]) => events.flatMap((event) => (event.type === 'tool_result' ? event.result : []));
/**
 * Fits only a source with the slug `shop`.
 */
const GET = { name: 'mcp__shop__api_shop', input: { method: 'GET', path: '/items' } };

test('the first message has the tools of all kinds of servers', async () => {
  const kinds = ['stdio', 'sse', 'http'] as const;
  const servers = await Promise.all(kinds.map(startReferenceServer));
  onTestFinished(() => servers.forEach(({ close }) => close()));
  const api = await serve((_, response) => response.end('two items'));
  // Uses the transport as the slug, so the echo tool of the `sse` server is called
  // `mcp__sse__echo`.
  const { agent } = await agentWith({
    ...Object.fromEntries(servers.map(({ mcp }) => [mcp.transport, { mcp }])),
    shop: { api: { baseUrl: api.url, authType: 'none' } },
  });
  const tools = [...kinds.map((kind) => ({ name: `mcp__${kind}__echo`, input: { message: kind } })), GET];
  provider.use({ when: 'Use all', reply: [{ tools }, { text: 'Done' }] });
  const answers = results(await readTurn(agent.chat('Use all')));
  // The results can arrive in any order, so they are sorted. Capitals come before small letters,
  // which puts `two items` last.
  expect(answers.sort()).toEqual(['Echo: http', 'Echo: sse', 'Echo: stdio', 'two items']);
});

test("the summary of a long answer is requested with the model's reason for the call", async () => {
  // Makes 66,000 characters, which is long enough for a summary to be requested.
  const api = await serve((_, response) => response.end('shoes '.repeat(11_000)));
  const { agent } = await agentWith({ shop: { api: { baseUrl: api.url, authType: 'none' } } });
  const tool = { ...GET, input: { ...GET.input, _displayName: 'Shoes', _intent: 'Find the red ones' } };
  // The summary is requested from the same provider as the chat, so each needs a reply of its own.
  provider.use(
    { when: 'You are summarizing', reply: { text: 'None is red' } },
    { when: 'Look for shoes', reply: [{ tool }, { text: 'Done' }] },
  );
  expect(results(await readTurn(agent.chat('Look for shoes')))).toEqual([expect.stringContaining('None is red')]);
  const asked = provider.requests.find(({ turn }) => turn?.userText.includes('You are summarizing'));
  expect(asked?.turn?.userText).toContain('goal: "Find the red ones"');
});

test("a server's token is on no command line, and variables in its address are not expanded", async () => {
  let commandLines: string[] = [];
  let folder = '';
  const server = await serve((_, response) => {
    // Looks at the processes while the server is being contacted, because the runtime is certain
    // to be running then.
    if (folder) commandLines = findProcessesOf(folder);
    // The failure leaves the source without tools, yet the message must still be answered.
    response.writeHead(500).end();
  });
  const { agent, ...place } = await agentWith(
    { notes: { mcp: { url: `${server.url}/mcp?a=\${HOME}`, authType: 'bearer' } } },
    (source) => credentials.save(source, { value: 'k3y-of-notes' }),
  );
  // Must be set before the message is sent, or the handler records no processes.
  folder = place.folder;
  expect(await readTurn(agent.chat('!say Hello'))).toContainEqual(expect.objectContaining({ text: 'Hello' }));
  expect(server.requests[0]).toMatchObject({
    url: '/mcp?a=${HOME}',
    headers: { authorization: 'Bearer k3y-of-notes' },
  });
  // Proves that the runtime was among the recorded processes. With an empty list, the next check
  // would pass without showing anything.
  expect(commandLines.join()).toContain('cli.js');
  expect(commandLines.join()).not.toContain('k3y');
});

test("a local server gets the keys that its source sets, and none from the user's shell", async () => {
  // Set before the agent is created, so that the agent could pass it on.
  vi.stubEnv('GITHUB_TOKEN', 'k3y-of-shell');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { mcp } = await startReferenceServer('stdio');
  const { agent } = await agentWith({ local: { mcp: Object.assign(mcp, { env: { NPM_TOKEN: 'its-own' } }) } });
  provider.use({ when: 'Show yours', reply: [{ tool: { name: 'mcp__local__get-env' } }, { text: 'Done' }] });
  const [answer = ''] = results(await readTurn(agent.chat('Show yours')));
  // The match lists every occurrence of the three keys, so the source's own key must appear once,
  // and neither the shell's key nor the provider's at all.
  expect(answer.match(/its-own|k3y-of-shell|key-of-fake/g)).toEqual(['its-own']);
});

test('a server that cannot be reached is reported once, and has its tools as soon as it is back', async () => {
  const { mcp } = await startReferenceServer('stdio');
  const folder = mkdtempSync(join(homedir(), 'server-'));
  const [isBack, attempts] = [join(folder, 'back'), join(folder, 'attempts')];
  // Each start adds one line break to `attempts`, so the file's length is the number of starts.
  // The shell then exits unless `back` exists, in which case it becomes the real server: `$0` is
  // the command and `$@` its arguments.
  const script = `echo >> ${attempts}; test -f ${isBack} && exec "$0" "$@"`;
  const { command = '', args = [] } = 'command' in mcp ? mcp : {};
  const checked = ['-c', script, command, ...args];
  const { agent } = await agentWith({ notes: { mcp: { transport: 'stdio', command: '/bin/sh', args: checked } } });
  agent.onSourceUnreachable = vi.fn();
  // Both messages meet the unreachable server, but only the first may report it.
  for (const text of ['!say One', '!say Two']) await readTurn(agent.chat(text));
  expect(agent.onSourceUnreachable).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/notes/i));

  agent.prepare();
  // Two starts came from the messages, and the third comes from the preparation.
  await expect.poll(() => readFileSync(attempts, 'utf8').length).toBe(3);
  await sleep(2000); // so that the prepared runtime knows that the server has ended
  // The prepared runtime has already missed the server, so the message must get a new one that
  // connects to it.
  writeFileSync(isBack, '');
  const tool = { name: 'mcp__notes__echo', input: { message: 'again' } };
  provider.use({ when: 'Use it', reply: [{ tool }, { text: 'Done' }] });
  expect(results(await readTurn(agent.chat('Use it')))).toEqual(['Echo: again']);
});

test.each(['a request', 'the wait for a server'])('Stop ends %s', async (what) => {
  let isClosed = false;
  // Never answers, so the connection stays open until the stop closes it. `agent` is declared
  // further down, so no request may arrive before `agentWith` has returned.
  const api = await serve((_, response) => {
    response.on('close', () => (isClosed = true));
    agent.forceAbort();
  });
  const isRequest = what === 'a request';
  // As an API, `shop` is contacted by the model's tool call. As an MCP server, it is contacted
  // earlier, when the runtime connects to it.
  const { agent } = await agentWith({
    shop: isRequest ? { api: { baseUrl: api.url, authType: 'none' } } : { mcp: { url: api.url, authType: 'none' } },
  });
  provider.use({ when: 'Wait for it', reply: { tool: GET } });
  const events = await readTurn(agent.chat('Wait for it'));
  expect(events.slice(-2)).toMatchObject([{ type: 'status', message: 'Interrupted' }, { type: 'complete' }]);
  // The stop must close the request before the request's own time limit does.
  await expect.poll(() => isClosed).toBe(true);
});
