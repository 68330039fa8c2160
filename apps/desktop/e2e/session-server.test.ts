/*
 * Starts the built server as a child process and talks to it over its standard streams, as another
 * runtime would. `startProgram` does this for each test that needs a connection, while
 * `connectInProcess` offers the application's own tools in the same process, as the standard to
 * compare with. Both use one temporary workspace. The later tests replace the other side of
 * `call_llm`, first with a small HTTP server in the role of the application, then with a fake
 * provider.
 */
import '../../../scripts/own-home.ts'; // first, because the modules below read the path of the home folder
import { spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { configureSessionTools } from '@zorva-agent/session-tools-core';
import { addSource, startApi, temporaryWorkspace } from '@zorva-agent/shared/sources/test-sources';
import { expect, onTestFinished, test } from 'vitest';
import { builtFolder } from './built-folder.ts';

// Tests the built program that provides the session tools to other runtimes, using an MCP client.

const PROGRAM = join(builtFolder, 'session-mcp-server.js');
const root = temporaryWorkspace();
/**
 * 'stray' belongs to no switch, and the program has to start in spite of it. The session id comes
 * first, because the last test cuts off these two entries.
 */
const SWITCHES = ['--session-id', 's', 'stray', '--workspace-root', root, '--plans-folder', join(root, 'plans')];

async function startProgram(switches: string[] = [], env: Record<string, string> = {}) {
  // Apart from `env`, the SDK hands on only a few basic variables of this process. A provider key
  // set in the shell therefore does not reach the program, which the test without a key relies on.
  const transport = new StdioClientTransport({
    command: process.execPath,
    args: [PROGRAM, ...SWITCHES, ...switches],
    env: { HOME: homedir(), ...env },
    stderr: 'pipe',
  });
  let errorOutput = '';
  // Listens before the connection starts the program, so that its first line is not missed.
  transport.stderr?.on('data', (text) => (errorOutput += text));
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(transport);
  onTestFinished(() => client.close());
  const callLlm = (input: object, signal?: AbortSignal) =>
    client.callTool({ name: 'call_llm', arguments: { prompt: 'Hello', ...input } }, undefined, { signal });
  return { client, callLlm, errorOutput: () => errorOutput };
}

async function connectInProcess(): Promise<Client> {
  const session = { sessionId: 's', workspacePath: root, workspaceId: 'w', agentSlug: null };
  const { instance } = await configureSessionTools(session).createSessionTools({
    onPlanSubmitted() {},
    onAuthRequest() {},
    callLlm: async () => ({ error: 'No model' }),
  });
  // The server has to be connected first: `client.connect` waits for the answer to its initial
  // request, and nobody would give it.
  const [near, far] = InMemoryTransport.createLinkedPair();
  await instance.connect(far);
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(near);
  return client;
}

const answer = (text: unknown) => ({ content: [{ type: 'text', text }] });

test('it offers the same tools as the application, except those that only the application has', async () => {
  const api = await startApi((_, response) => response.end());
  onTestFinished(api.close);
  // Two header names turn the requested mode 'header' into 'multi-header', which the last line of
  // the error output shows.
  addSource(root, 'shop', { api: { baseUrl: api.url, authType: 'header', headerNames: ['A', 'B'] } });
  mkdirSync(join(root, 'skills/tidy'), { recursive: true });
  const planPath = join(root, 'skills/tidy/SKILL.md');
  // Without front matter the skill has no name, so both validations below have to complain. The
  // same file also serves as the plan.
  writeFileSync(planPath, 'No front matter');
  const [{ client, errorOutput }, inProcess] = await Promise.all([startProgram(), connectInProcess()]);

  const onlyThere = ['create_skill', 'agent_message', 'update_goal_progress', 'transform_data'];
  const { tools } = await inProcess.listTools();
  expect(tools).toHaveLength(15);
  // Compares complete definitions, including descriptions and schemas. Of the 15 tools, the 4
  // above are left out, so the program has to offer 11 in the same order.
  expect((await client.listTools()).tools).toEqual(tools.filter(({ name }) => !onlyThere.includes(name)));

  const calls: [string, Record<string, unknown>, string][] = [
    ['SubmitPlan', { planPath }, 'Plan submitted'],
    ['SubmitPlan', {}, 'Invalid input'],
    ['config_validate', { target: 'all' }, 'skills/tidy/SKILL.md: name'],
    ['skill_validate', { skillSlug: 'tidy' }, '✗ Validation failed'],
    ['mermaid_validate', { code: 'sequenceDiagram\nA->>B: Hi', render: true }, 'Diagram syntax is valid'],
    ['mermaid_validate', { code: '' }, 'Empty mermaid diagram'],
    ['source_test', { sourceSlug: 'shop' }, 'API endpoint reachable'],
    ['source_oauth_trigger', { sourceSlug: 'shop' }, '[ERROR]'],
    ['source_credential_prompt', { sourceSlug: 'shop', mode: 'header' }, 'Waiting for user input'],
    ['call_llm', { prompt: 'Hi', thinkingBudget: 2000 }, 'Error: thinkingBudget requires'],
    ['render_template', {}, '[ERROR] Unknown tool: render_template'],
  ];
  // The words show that the expected case was reached; the second comparison shows that the
  // application gives exactly the same result.
  for (const [name, input, words] of calls) {
    const result = await client.callTool({ name, arguments: input });
    expect(result).toMatchObject(answer(expect.stringContaining(words)));
    expect(result).toEqual(await inProcess.callTool({ name, arguments: input }));
  }
  // The error output arrives independently of the answers, so it is polled. Only the accepted plan
  // and the credential prompt may cause a callback, not the invalid plan or the failed OAuth
  // request.
  await expect
    .poll(() => errorOutput().trim().split('\n'))
    .toEqual([
      'Session MCP Server started for session s',
      `__CALLBACK__${JSON.stringify({ __callback__: 'plan_submitted', sessionId: 's', planPath })}`,
      expect.stringMatching(/^__CALLBACK__{"__callback__":"auth_request",.*"mode":"multi-header"/),
    ]);
});

test('it offers the tools of the given list, and answers an unknown request with an error', async () => {
  const tools = [{ name: 'from_the_file', inputSchema: { type: 'object' } }];
  const file = join(root, 'tools.json');
  writeFileSync(file, JSON.stringify(tools));
  const { client } = await startProgram(['--tool-list', file]);
  expect(await client.listTools()).toEqual({ tools });
  // -32601 is the JSON-RPC code for an unknown method. The ping afterwards shows that the
  // connection has survived the error.
  await expect(client.listResources()).rejects.toMatchObject({ code: -32601 });
  expect(await client.ping()).toEqual({});
});

test('call_llm sends its request to the application with the secret, and closes it when it is stopped', async () => {
  let hasLeft = false;
  const application = await startApi(({ body }, response) => {
    // Leaves the request without an answer, so its response closes only when the program gives up
    // the connection.
    if (body.includes('Wait')) return response.on('close', () => (hasLeft = true));
    return response.end(JSON.stringify(body.includes('Fail') ? { error: 'No luck' } : { text: 'Hi', model: 'small' }));
  });
  onTestFinished(application.close);
  const switches = ['--callback-port', new URL(application.url).port];
  const { callLlm } = await startProgram(switches, { ZORVA_LLM_CALLBACK_SECRET: 'sesame' });

  expect(await callLlm({})).toEqual(answer('Hi'));
  expect(application.requests).toMatchObject([{ url: '/call-llm', headers: { authorization: 'Bearer sesame' } }]);
  expect(await callLlm({ prompt: 'Fail' })).toEqual({ ...answer('Error: No luck'), isError: true });
  // A result that is already known is returned without a request. The count below confirms it: the
  // greeting, 'Fail' and 'Wait' make three.
  expect(await callLlm({ _precomputedResult: '{"text":"Known"}' })).toEqual(answer('Known'));

  const stop = new AbortController();
  const waiting = callLlm({ prompt: 'Wait' }, stop.signal);
  // Stops only after the request has arrived. Otherwise there might be no connection to close, and
  // `hasLeft` would stay false.
  await expect.poll(() => application.requests).toHaveLength(3);
  stop.abort();
  // The client rejects on its own as soon as it is stopped. Only `hasLeft` shows that the program
  // has passed the stop on.
  await expect(waiting).rejects.toThrow(/abort/i);
  await expect.poll(() => hasLeft).toBe(true);
});

test('without the application, call_llm uses the key in the environment', async () => {
  const provider = await startFakeProvider({ apiKey: 'its-key' });
  onTestFinished(() => provider.close());
  const env = { ANTHROPIC_API_KEY: 'its-key', ANTHROPIC_BASE_URL: provider.url };
  const [withKey, without] = await Promise.all([startProgram([], env), startProgram()]);
  expect(await withKey.callLlm({ prompt: '!say Hi' })).toEqual(answer('Hi'));
  expect(await without.callLlm({})).toMatchObject(answer(expect.stringContaining('No ANTHROPIC_API_KEY')));
});

test('it does not start without its switches', () => {
  // `slice(2)` removes the session id with its value, and the switch at the end has no value, so
  // the id is missing. The usage text belongs in the error output, because standard output carries
  // the protocol.
  const run = spawnSync(process.execPath, [PROGRAM, ...SWITCHES.slice(2), '--session-id'], { encoding: 'utf8' });
  expect(run).toMatchObject({ status: 1, stdout: '', stderr: expect.stringMatching(/^Usage: session-mcp-server/) });
});
