import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { afterAll, expect, test, vi } from 'vitest';
import { addLlmConnection } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import type { BackendConfig, LlmQuery } from '../backend/types.ts';
import { createTestAgent, prepareFakeModel } from '../claude/test-agent.ts';
import { callLlmForSession } from './index.ts';

const defaultProvider = await prepareFakeModel();
const provider = await startFakeProvider({ apiKey: 'key-of-gateway' });
afterAll(() => Promise.all([defaultProvider.close(), provider.close()]));

addLlmConnection({
  slug: 'gateway',
  name: 'Gateway',
  providerType: 'anthropic_compat',
  authType: 'api_key_with_endpoint',
  baseUrl: provider.url,
  models: ['vendor/claude-sonnet-4.5', 'vendor/claude-haiku-4.5'],
  createdAt: 2,
});
await getCredentialManager().setLlmApiKey('gateway', 'key-of-gateway');

const workspace = { id: 'w', name: 'W', rootPath: homedir(), createdAt: 1 };
const queries: LlmQuery[] = [];

function call(input: object, config: Partial<BackendConfig> = {}) {
  return callLlmForSession(
    { prompt: 'Look', ...input },
    { provider: 'anthropic', workspace, connectionSlug: 'gateway', ...config },
    async (query) => ({ text: `answer ${queries.push(query)}` }),
    new AbortController().signal,
  );
}

function file(name: string, content: string | Buffer): string {
  writeFileSync(join(homedir(), name), content);
  return join(homedir(), name);
}

const three = file('a&b.txt', 'one\ntwo\nthree');
const image = file('cat.JPG', 'meow');
const pipe = join(homedir(), 'pipe');
execFileSync('mkfifo', [pipe]);

test("files and the key are sent only to the session's connection, and settings in the environment are ignored", async () => {
  vi.stubEnv('ANTHROPIC_AUTH_TOKEN', 'of-another-account');
  vi.stubEnv('ANTHROPIC_BASE_URL', defaultProvider.url);
  provider.use({ when: 'Count', reply: { tool: { name: 'structured_output', input: { items: [], count: 0 } } } });
  const attachments = [{ path: three, startLine: 2, endLine: 500 }, image];
  const result = await call({ prompt: 'Count', attachments, outputFormat: 'extraction', maxTokens: 64_000 });
  vi.unstubAllEnvs();

  expect(result).toEqual({ text: '{\n  "items": [],\n  "count": 0\n}', model: 'vendor/claude-haiku-4.5' });
  expect(defaultProvider.requests).toEqual([]);
  const { headers, body } = provider.requests.at(-1) ?? {};
  expect(headers?.authorization).toBeUndefined();
  const content = [
    { text: '<file path="a&amp;b.txt">\n[Lines 2-3 of 3]\ntwo\nthree\n</file>' },
    { source: { media_type: 'image/jpeg', data: btoa('meow') } },
    { text: 'Count' },
  ];
  expect(body).toMatchObject({
    max_tokens: 64_000,
    messages: [{ content }],
    tool_choice: { name: 'structured_output' },
  });
});

test('thinking has its own token budget, and appears in the answer', async () => {
  provider.use({ when: 'Ponder', reply: { thinking: 'Hm.', text: 'Yes.' } });
  expect(await call({ prompt: 'Ponder', model: 'Sonnet', thinking: true, temperature: 0 })).toEqual({
    text: '<thinking>\nHm.\n</thinking>\n\nYes.',
    model: 'vendor/claude-sonnet-4.5',
  });
  expect(provider.requests.at(-1)?.body).toMatchObject({ max_tokens: 14_096, temperature: 1 });
});

provider.use({ when: 'Refuse', reply: { status: 401, message: 'Who is key-of-gateway?' } });
const full = file('full.txt', 'x'.repeat(500_000));

test.each<[object, string | RegExp]>([
  [{ prompt: ' ' }, 'Prompt is required'],
  [{ thinking: true, outputFormat: 'summary' }, 'Cannot use thinking with structured output'],
  [{ thinkingBudget: 2000 }, 'thinkingBudget requires thinking=true'],
  [{ thinking: true }, 'Extended thinking not supported on Haiku'],
  [{ model: 'opus' }, 'Unknown model: "opus"\n\nAvailable models:\n  - vendor/claude-sonnet-4.5 ('],
  [{ attachments: [three, '/nowhere'] }, 'Attachment 2: File not found: /nowhere'],
  [{ attachments: [homedir()] }, 'is a directory, not a file'],
  [{ attachments: [pipe] }, '"pipe" is not a regular file'],
  [{ attachments: ['/dev/zero'] }, '"zero" is not a regular file'],
  [{ attachments: [file('nul', 'a\0b')] }, 'appears to be a binary file'],
  [{ attachments: [file('blank', ' \n')] }, 'is empty or contains only whitespace'],
  [{ attachments: [{ path: image, endLine: 1 }] }, 'Line ranges not supported for images'],
  [{ attachments: [{ path: three, startLine: 4 }] }, 'startLine (4) exceeds file length (3 lines)'],
  [{ attachments: [{ path: three, startLine: 1, endLine: 2001 }] }, 'Line range too large (2001 lines'],
  [{ attachments: [file('big', 'x'.repeat(500_001))] }, 'File too large (500KB, max 500KB)'],
  [
    { attachments: [file('long', `import a\n${'x\n'.repeat(1999)}# end`)] },
    /Lines 1-501: imports\n.*502-1002: code\/text\n.*\n {2}Lines 1504-2001: comments$/,
  ],
  [{ attachments: [full, full, full, full, three] }, 'Total attachment size exceeds 2MB'],
  [{ outputFormat: 'summary' }, 'Structured output expected'],
  [{ prompt: 'Refuse' }, /^API Error \(401\): .*Who is \[REDACTED\].*\nAuthentication failed/],
])('refusal %#', async (input, reason) => {
  const result = await call(input);
  expect('error' in result ? result.error : 'no refusal').toMatch(reason);
});

test('a runtime receives only text, the schema as an instruction, and no model of another provider', async () => {
  const codex = { provider: 'openai', connectionSlug: 'none', miniModel: 'small' } as const;
  const input = { attachments: [three], model: 'haiku', systemPrompt: 'Be brief.', outputFormat: 'validation' };
  expect(await call(input, codex)).toEqual({ text: 'answer 1', model: 'small' });
  expect(queries[0]).toMatchObject({
    prompt: '<file path="a&amp;b.txt">\none\ntwo\nthree\n</file>\n\nLook',
    systemPrompt: expect.stringMatching(/^Be brief\.\n\nYou MUST respond with valid JSON.*"valid"/s),
  });
  expect(await call({ model: 'brand-new' }, codex)).toMatchObject({ model: 'brand-new' });
  expect(await call({ attachments: [three, image] }, codex)).toEqual({
    error: 'Attachment 2: Image attachments are not supported in Codex mode. Use text files only.',
  });
  expect(await call({}, { connectionSlug: 'none' })).toEqual({ error: expect.stringContaining('No authentication') });
});

test("a stop ends the Claude runtime's short answer", async () => {
  const { agent } = createTestAgent();
  const stop = new AbortController();
  defaultProvider.use({ when: 'Wait', reply: { hang: true } });
  const answer = agent.queryLlm({ prompt: 'Wait', signal: stop.signal }).catch(() => 'ended');
  await expect.poll(() => defaultProvider.requests.at(-1)?.turn?.userText).toContain('Wait');
  stop.abort();
  expect(await answer).toBe('ended');
  agent.destroy();
});
