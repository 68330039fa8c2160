import { spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { query } from '@anthropic-ai/claude-agent-sdk';
import type { TypedError } from '@zorva-agent/core';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { afterAll, describe, expect, test } from 'vitest';
import { getDefaultOptions, setInterceptorPath } from '../core/claude-options.ts';
import { getLastApiError, interceptorEnv } from '../interceptor/index.ts';
import {
  isConversationLost,
  isRuntimeConfigDamaged,
  mapSDKErrorToTypedError,
  runErrorDiagnostics,
  type FailedRun,
  type SDKErrorReport,
} from './index.ts';

const provider = await startFakeProvider();
afterAll(() => provider.close());
setInterceptorPath(fileURLToPath(new URL('../interceptor/preload.ts', import.meta.url)));

interface RunOptions {
  env?: Record<string, string>;
  cwd?: string;
  program?: string;
  resume?: string;
}

/** Runs one turn of the real runtime that fails. Returns the reported errors and the final error. */
async function fail(prompt: string, run: RunOptions = {}): Promise<{ told: TypedError[]; end: FailedRun }> {
  const folder = mkdtempSync(join(homedir(), 'folder-'));
  const { cwd = folder, resume } = run;
  const { executable, ...options } = await getDefaultOptions({
    ...interceptorEnv({ runId: folder }),
    ANTHROPIC_BASE_URL: provider.url,
    ANTHROPIC_API_KEY: 'secret-key',
    CLAUDE_CODE_OAUTH_TOKEN: '',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
    ...run.env,
  });
  let stderr = Promise.resolve('');
  const messages = query({
    prompt,
    options: {
      ...options,
      cwd,
      resume,
      spawnClaudeCodeProcess: ({ args, cwd, env, signal }) => {
        const child = spawn(run.program ?? executable, args, { cwd, env, signal });
        stderr = text(child.stderr);
        return child;
      },
    },
  });
  const told: TypedError[] = [];
  const tell = (report: Omit<SDKErrorReport, 'apiError'>) =>
    told.push(mapSDKErrorToTypedError({ ...report, apiError: getLastApiError(folder) }));
  try {
    for await (const message of messages) {
      if (message.type === 'assistant' && message.error) {
        const [block] = message.message.content;
        tell({ code: message.error, text: block?.type === 'text' ? block.text : '' });
      }
      if (message.type === 'result' && message.subtype === 'success' && message.is_error && told.length === 0) {
        tell({ text: message.result });
      }
    }
  } catch (error) {
    return { told, end: { error, stderr: await stderr, cwd, apiError: getLastApiError(folder) } };
  }
  throw new Error('The runtime did not fail');
}

describe.concurrent('the runtime reports a failed request', () => {
  test.each([
    [401, 'invalid x-api-key', 'invalid_api_key'],
    [401, 'Invalid bearer token', 'expired_oauth_token'],
    [402, 'Insufficient credits', 'billing_error'],
    [404, 'No endpoints found that support tool use.', 'model_no_tool_support'],
    [400, 'messages.0.content.1.image.source.base64: image exceeds 5 MB maximum', 'image_too_large'],
    [529, 'Overloaded', 'service_error'],
  ])('%i %s: %s', async (status, message, code) => {
    provider.use({ when: message, reply: { status, message } });
    const { told } = await fail(message);
    expect(told).toMatchObject([{ code, details: expect.arrayContaining([`Error: ${message}`]) }]);
  });

  test.each([
    ['nobody there', 'network_error', { ANTHROPIC_BASE_URL: 'http://127.0.0.1:1' }],
    ['no key', 'invalid_credentials', { ANTHROPIC_API_KEY: '' }],
  ])('%s: %s', async (_, code, env) => {
    expect((await fail('hi', { env })).told).toMatchObject([{ code }]);
  });

  test('a broken stream is reported, and the temporary overload before it is not', async () => {
    provider.use({ when: '!cut', reply: { status: 529 }, times: 1 });
    const { told, end } = await fail('!cut', { env: { CLAUDE_CODE_MAX_RETRIES: '1' } });
    expect(end.apiError).toMatchObject({ status: 529 });
    expect(told).toMatchObject([{ code: 'network_error' }]);
  });
});

describe.concurrent('the runtime ends without an error message', () => {
  test.each([
    ['its program is missing', { program: '/nowhere/bun' }, 'エージェントを起動できません'],
    ['its program cannot be run', { program: fileURLToPath(import.meta.url) }, 'エージェントを起動できません'],
    ['the folder is gone', { cwd: '/nowhere/folder' }, 'フォルダがありません'],
  ])('%s', async (_, run, title) => {
    const { told, end } = await fail('hi', run);
    expect(told).toEqual([]);
    expect(await runErrorDiagnostics(end)).toMatchObject({ title });
  });

  test('its configuration file is damaged', async () => {
    const home = mkdtempSync(join(homedir(), 'home-'));
    writeFileSync(join(home, '.claude.json'), '{ "numStartups": ');
    const { end } = await fail('hi', { env: { HOME: home, USERPROFILE: home } });
    expect(isRuntimeConfigDamaged(end)).toBe(true);
    expect(await runErrorDiagnostics(end)).toMatchObject({ title: '設定ファイルの破損' });
  });

  test('it has lost the conversation', async () => {
    const { told, end } = await fail('hi', { resume: '11111111-1111-4111-8111-111111111111' });
    expect(told).toEqual([]);
    expect(isConversationLost(end)).toBe(true);
    expect(isRuntimeConfigDamaged(end)).toBe(false);
  });
});
