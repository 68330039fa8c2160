/*
 * Runs the connection check against real programs and a local HTTP server. The programs carry a
 * random mark in their environment, and a search for that mark shows whether the check has left
 * any of them running. The HTTP server takes the status of its answer from the requested path, so
 * each kind of failure has its own URL.
 */
import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { McpServerConfig } from '@zorva-agent/core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startApi } from '../sources/test-sources.ts';
import { findProcessesWith } from '../utils/index.ts';
import { validateMcpConnection } from './index.ts';

/** Returns a server program, and a function that finds its processes. */
function program(command: string, ...args: string[]) {
  // Child processes inherit the environment, so the mark also finds what a wrapper such as `sh`
  // has started.
  const mark = randomUUID();
  const server: McpServerConfig = { type: 'stdio', command, args, env: { MARK: mark, KEY: 'k3y-of-source' } };
  return { server, processes: () => findProcessesWith(`MARK=${mark}`) };
}

/** Returns a server that sends its list of tools in several pages, with one tool on each page. */
const serverWith = (tools: string) =>
  program(
    process.execPath,
    '-e',
    `const tools = ${tools};
    require('readline').createInterface(process.stdin).on('line', (line) => {
      const { id, method, params } = JSON.parse(line);
      const page = Number(params?.cursor ?? 0);
      const result = method === 'initialize'
        ? { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 's', version: '1' } }
        : { tools: [tools[page]], nextCursor: tools[page + 1] && String(page + 1) };
      if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
    });`,
  );

test("all pages are listed, and a server gets none of the application's keys", async () => {
  vi.stubEnv('ANTHROPIC_API_KEY', 'ours');
  onTestFinished(() => void vi.unstubAllEnvs());
  // The server evaluates this text itself, so the tool names reveal its environment. The second
  // name arrives only if the check follows the cursor "1" from the first page.
  const { server } = serverWith(
    `[process.env.ANTHROPIC_API_KEY ?? 'none', process.env.KEY].map((name) => ({ name, inputSchema: { type: 'object' } }))`,
  );
  expect(await validateMcpConnection(server)).toMatchObject({ tools: [{ name: 'none' }, { name: 'k3y-of-source' }] });
});

test('property names that the model API refuses are found at any depth', async () => {
  // A name of 64 letters is still accepted, but a space or an empty name is not, so the error
  // counts 2. In the reported path, `[]` stands for the `items` of an array.
  const properties = { ['a'.repeat(64)]: {}, tags: { items: { properties: { 'bad key': {} } } }, '': {} };
  const { server } = serverWith(JSON.stringify([{ name: 'find', inputSchema: { type: 'object', properties } }]));
  expect(await validateMcpConnection(server)).toMatchObject({
    error: expect.stringContaining('Server has 2 invalid property name(s) in 1 tool(s): find.'),
    invalidProperties: [{ propertyPath: 'tags[].bad key' }, { propertyKey: '' }],
  });
});

// Each row has a name, a command line, the expected error and, if needed, a time limit. The source
// file of this test serves as the program without permission to run. In the last row, the shell
// ignores TERM and waits for `sleep` because `true` still follows, so ending only the started
// process with TERM would leave both running.
test.each<[string, [string, ...string[]], RegExp, number?]>([
  // Without its folder, the error would depend on whether the developer may read all folders in PATH.
  ['is missing', [join(homedir(), 'no-such-program')], /^Command not found: ".*no-such-program"/],
  ['may not be run', [import.meta.filename], /^Permission denied running/],
  [
    'crashes',
    [process.execPath, '-e', 'throw new Error("Key not found: " + process.env.KEY)'],
    /^Process error: [^]*Error: Key not found: \[REDACTED]/,
  ],
  ['hangs behind a wrapper', ['sh', '-c', 'trap "" TERM; sleep 600; true'], /^Server startup timeout/, 500],
])('a program that %s', async (_, commandLine, error, timeout) => {
  const { server, processes } = program(...commandLine);
  expect(await validateMcpConnection(server, { timeout })).toMatchObject({ error: expect.stringMatching(error) });
  expect(processes()).toEqual([]);
});

test('Stop ends a check and its processes', async () => {
  const { server, processes } = program('sh', '-c', 'sleep 600; true');
  const stop = new AbortController();
  const check = validateMcpConnection(server, { signal: stop.signal, timeout: 600_000 });
  // Waits until both the shell and its `sleep` run. With an earlier abort, there might be no
  // processes to end yet.
  await expect.poll(() => processes()).toHaveLength(2);
  stop.abort();
  await expect(check).rejects.toThrow('abort');
  expect(processes()).toEqual([]);
});

test.each(['http', 'sse'] as const)('each kind of failure over %s has its own message', async (type) => {
  const api = await startApi(({ url, headers }, response) => {
    // The text names other statuses and repeats the key, so the message is right only if the check
    // relies on the real status and redacts the answer.
    const body = url === '/502' ? '<html><h1>Bad gateway</h1>' : `404 401 ${headers.authorization}`;
    if (url !== '/hang') response.writeHead(Number(url.slice(1))).end(body);
  });
  onTestFinished(api.close);
  const errorAt = async (path: string, timeout?: number) => {
    const server = { type, url: api.url + path, headers: { Authorization: 'Bearer k3y-1' } };
    const result = await validateMcpConnection(server, { timeout });
    // An unexpected success returns true, which fails in `toMatch` because it is not a string.
    return result.success || result.error;
  };
  expect(await errorAt('/401')).toMatch(/^Authentication failed/);
  expect(await errorAt('/404')).toMatch(/^MCP server endpoint not found/);
  expect(await errorAt('/500')).toMatch(/^MCP server returned 500(?!.*k3y)/);
  expect(await errorAt('/502')).toMatch(/^MCP server returned 502(?!.*<)/);
  expect(await errorAt('/hang', 200)).toMatch(/^Timeout/);
  // From here on the connection itself fails, so there is no HTTP status to report.
  api.close();
  expect(await errorAt('/')).toMatch(/^Server unreachable.*(ECONNRE|closed)/);
});
