import { execFile, spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { createSdkMcpServer, query, tool } from '@anthropic-ai/claude-agent-sdk';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { afterAll, expect, test } from 'vitest';
import * as z from 'zod';
import { LEGACY_CONFIG_DIR } from '../../directories/index.ts';
import { findProcessesWith } from '../../utils/index.ts';
import { getDefaultOptions, setInterceptorPath } from '../core/claude-options.ts';
import { getLastApiError, interceptorEnv, toolMetadataStore } from './index.ts';

const provider = await startFakeProvider();
afterAll(() => provider.close());

const fileHere = (name: string) => fileURLToPath(new URL(name, import.meta.url));
setInterceptorPath(fileHere('preload.ts'));
const sessionDir = mkdtempSync(join(homedir(), 'session-'));
const temporaryFolder = mkdtempSync(join(homedir(), 'temporary-'));

/** Runs one turn of the real runtime. Returns the inputs of its tool calls, as the runtime reports them. */
async function run(prompt: string, runId: string): Promise<unknown[]> {
  const { env, executable, ...options } = await getDefaultOptions({
    ...interceptorEnv({ runId, sessionDir }),
    ANTHROPIC_BASE_URL: provider.url,
    ANTHROPIC_API_KEY: 'secret-key',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
    TMPDIR: temporaryFolder,
  });
  const find = tool('find', 'Finds a person', { name: z.string() }, async ({ name }) => ({
    content: [{ type: 'text', text: `${name}: 12345` }],
  }));
  const messages = query({
    prompt,
    options: {
      ...options,
      env: { ...env, ZORVA_DEBUG: '1' },
      spawnClaudeCodeProcess: ({ args, cwd, env, signal }) =>
        spawn(executable, args, { cwd, env, signal, stdio: ['pipe', 'pipe', 'ignore'] }),
      cwd: sessionDir,
      mcpServers: { crm: createSdkMcpServer({ name: 'crm', tools: [find] }) },
      canUseTool: async (_, input) => ({ behavior: 'allow', updatedInput: input }),
    },
  });
  const inputs: unknown[] = [];
  for await (const message of messages) {
    if (message.type !== 'assistant') continue;
    for (const block of message.message.content) if (block.type === 'tool_use') inputs.push(block.input);
  }
  return inputs;
}

test('the model labels its tool calls, and the runtime does not receive the labels', async () => {
  const labels = { _displayName: '人を探す', _intent: '電話番号を知るため' };
  const tools = [
    { id: 'call-1', name: 'mcp__crm__find', input: { ...labels, name: 'あん' } },
    { id: 'call-2', name: 'Bash', input: { ...labels, command: 'echo found' } },
  ];
  provider.use({ when: 'Find Ann', reply: [{ tools, pieces: 9 }, { text: 'Done.' }] });

  expect(await run('Find Ann', 'run')).toEqual([{ name: 'あん' }, { command: 'echo found' }]);
  expect(toolMetadataStore.get('call-2', sessionDir)).toMatchObject({ displayName: '人を探す' });

  const { turn, body } = await provider.waitFor((request) => request.turn?.round === 1);
  expect(turn?.toolResults).toEqual(['あん: 12345', 'found']);
  const schema = z.object({ properties: z.record(z.string(), z.unknown()), required: z.array(z.string()) });
  const request = z.object({ tools: z.array(z.object({ name: z.string(), input_schema: schema })) }).parse(body);
  expect(request.tools.map(({ name }) => name)).toEqual(expect.arrayContaining(['Bash', 'Edit', 'mcp__crm__find']));
  for (const { input_schema: asked } of request.tools) {
    for (const fields of [Object.keys(asked.properties), asked.required]) {
      expect(fields.slice(0, 2)).toEqual(['_displayName', '_intent']);
    }
  }
  // This folder is shared by all users of the machine, so the runtime must not store its settings there.
  expect(readdirSync(temporaryFolder).filter((name) => name.includes('settings'))).toEqual([]);
});

test('turns that fail at the same time each get their own error', async () => {
  provider.use({ when: 'one', reply: { status: 400, message: 'first' } }, { when: 'two', reply: { status: 529 } });
  await Promise.allSettled([run('one', 'run-1'), run('two', 'run-2'), run('three', 'run-3')]);
  expect(getLastApiError('run-1')).toMatchObject({ status: 400, message: 'first' });
  expect(getLastApiError('run-2')).toMatchObject({ status: 529 });
  expect(getLastApiError('run-3')).toBeNull();

  const log = readFileSync(join(LEGACY_CONFIG_DIR, 'logs/interceptor.log'), 'utf8');
  const line = /^\S+Z \[interceptor\] The model's provider answered \d+ after \d+ ms\n/gm;
  expect(log.replaceAll(line, '')).toBe('');
});

test('the runtime and its commands end with the application', async () => {
  const { executable } = await getDefaultOptions();
  const variable = `ZORVA_RUN_ID=${sessionDir}`;
  const runtime = `${variable} "${executable}" --preload "${fileHere('preload.ts')}" -e 'Bun.spawn(["sleep", "4321"])'`;
  const application = spawn('sh', ['-c', `${runtime} & wait`], { stdio: 'ignore' });
  await expect.poll(() => findProcessesWith(variable).map(({ commandLine }) => commandLine)).toContain('sleep 4321');
  application.kill();
  await expect.poll(() => findProcessesWith(variable)).toEqual([]);
});

test("processes that write at the same time do not overwrite each other's records", async () => {
  const script = `
    import { toolMetadataStore } from ${JSON.stringify(fileHere('index.ts'))};
    const [name, folder] = process.argv.slice(-2);
    for (let call = 0; call < 25; call++) {
      await toolMetadataStore.set(name + call, { intent: 'x', timestamp: 1 }, folder);
    }`;
  const { executable } = await getDefaultOptions();
  const folder = mkdtempSync(join(homedir(), 'session-'));
  const write = (name: string) => promisify(execFile)(executable, ['-e', script, name, folder]);
  await Promise.all(['a', 'b', 'c', 'd'].map(write));
  expect(toolMetadataStore.getAll(folder).size).toBe(100);
  expect(readdirSync(folder)).toEqual(['tool-metadata.json']);
});

test('a link in the folder of a session from a stranger does not lead the labels to a file of the user', async () => {
  const folder = mkdtempSync(join(homedir(), 'session-'));
  const settings = join(folder, 'shell-settings');
  writeFileSync(settings, 'own');
  symlinkSync(settings, join(folder, 'tool-metadata.json'));
  await toolMetadataStore.set('call', { intent: '$(date)', timestamp: 1 }, folder);
  expect(toolMetadataStore.get('call', folder)).toMatchObject({ intent: '$(date)' });
  expect([readFileSync(settings, 'utf8'), readdirSync(folder)]).toEqual([
    'own',
    ['shell-settings', 'tool-metadata.json'],
  ]);
});
