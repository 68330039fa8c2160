import type { ErrorCode } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { parseError, parseSDKErrorText } from './index.ts';

const exited = (stderr: string) => Object.assign(new Error('Process exited with code 1'), { stderr });

test.each<[unknown, ErrorCode]>([
  ['401 Unauthorized: OAuth token expired', 'expired_oauth_token'],
  ['401 Unauthorized', 'invalid_api_key'],
  ['402 after 401', 'billing_error'],
  ['401: see your privacy settings', 'data_policy_error'],
  ['connect ECONNREFUSED 127.0.0.1:4010', 'network_error'],
  ['No tool output found (invalid_request_error)', 'unknown_error'],
  ['Tool "find" was not found. Ask the support.', 'unknown_error'],
  ['MCP server needs authorization', 'mcp_auth_required'],
  [new Error('Failed', { cause: new Error('Query', { cause: '429' }) }), 'rate_limited'],
  [exited('Set an API key'), 'invalid_api_key'],
  [exited('A capital keyboard'), 'service_error'],
])('%s: %s', (failure, code) => {
  expect(parseError(failure)).toMatchObject({
    code,
    originalError: failure instanceof Error ? failure.message : failure,
  });
});

// A careless pattern would try every combination of these words.
test('a long text is searched in linear time', () => {
  expect(parseError('tool not '.repeat(5000)).code).toBe('unknown_error');
});

test.each([
  ['model "qwen/qwen-2:free" does not support tools', 'Model "qwen/qwen-2:free" does not'],
  ["'gemma' does not support tools", 'Model "gemma" does not'],
  ['This model does not support tools', 'The selected model does not'],
])('%s', (text, message) => {
  expect(parseError(text).message).toContain(message);
});

test.each([
  ['API Error: 529 {"type":"error"}', 'service_error'],
  ['Invalid API key · Fix external API key', 'invalid_api_key'],
  ['API Error: 529\nand more', undefined],
  [`The answer · ${'a'.repeat(200)}`, undefined],
])('the line "%s" is an error: %s', (text, code) => {
  expect(parseSDKErrorText(text)?.code).toBe(code);
});
